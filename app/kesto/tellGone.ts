import { substitute } from 'corvane/lang'
import tellFailure from './utils/tellFailure'

/** Says which layers that a tool was set up for the map doesn't have; whoever set it up can have them forgotten. */
export default function tellGone(node: HTMLElement, layers: string[], forget?: () => void): void {
  const titles = [...new Set(layers)].join(', ')
  tellFailure(node, titles && textOf(titles), forget, kestoNls.simpleTable.deleteRow)
}

/** Stands in a list of the map's layers for the chosen one that the map doesn't have, until another is chosen. */
export function goneOption(title: string, value: string): HTMLOptionElement {
  const option = new Option(textOf(title), value, true, true)
  option.disabled = true
  return option
}

function textOf(titles: string): string {
  return substitute({ titles }, kestoNls.layerChooserFromMap.gone)
}
