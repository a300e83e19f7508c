import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import Popup from 'kesto/controls/Popup'
import type SymbolChooser from 'kesto/controls/SymbolChooser'
import type texts from './nls/strings.json'

/** Edits the symbol of a layer's selected features in a dialog. */
export default function chooseSymbol(
  nls: typeof texts,
  symbolSelector: SymbolChooser,
  onSelect: (symbol: SymbolJSON) => void,
): Popup {
  const popup = new Popup({
    title: nls.symbolPopup,
    width: 425,
    height: 475,
    content: symbolSelector,
    buttons: [
      {
        label: nls.ok,
        onClick: () => {
          const symbol = symbolSelector.getSymbol()
          if (symbol) onSelect(symbol.toJson())
          popup.close()
        },
      },
      { label: nls.cancel, classNames: ['kesto-btn-vacation'] },
    ],
  })
  popup.own(symbolSelector)
  return popup
}
