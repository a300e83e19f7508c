import { substitute } from 'corvane/lang'
import tellFailure from './utils/tellFailure'

/** Says which layers that a tool was set up for the map doesn't have; whoever set it up can have them forgotten. */
export default function tellGone(node: HTMLElement, layers: string[], forget?: () => void): void {
  const titles = [...new Set(layers)].join(', ')
  const text = titles && substitute({ titles }, kestoNls.layerChooserFromMap.gone)
  tellFailure(node, text, forget, kestoNls.simpleTable.deleteRow)
}
