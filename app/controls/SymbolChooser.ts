import PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import SymbolChooser from 'kesto/controls/SymbolChooser'
import SymbolPicker from 'kesto/controls/SymbolPicker'
import appUrl from 'toolkit/appUrl'
import type { Section } from '../controls'

const imageUrl = appUrl('images/shortcut.png')

export default ((show) => {
  for (const type of ['marker', 'line', 'fill', 'text'] as const) show(type, new SymbolChooser({ type }))
  show('an image', new SymbolChooser({ symbol: new PictureMarkerSymbol(imageUrl, 32, 32) }))
  for (const type of ['marker', 'line', 'fill', 'text'] as const)
    show(`SymbolPicker, ${type}`, new SymbolPicker({ type }))
  show('SymbolPicker, empty', new SymbolPicker())
}) satisfies Section
