import { substitute } from 'corvane/lang'
import showFailure from './utils/showFailure'

/** Says which layers that a tool was set up for the map doesn't have; whoever set it up can have them forgotten. */
export default function showMissingLayers(node: HTMLElement, layers: string[], forget?: () => void): void {
  const titles = [...new Set(layers)].join(', ')
  showFailure(node, titles && textOf(titles), forget, kestoNls.simpleTable.deleteRow)
}

/** Stands in a list of the map's layers for the chosen one that the map doesn't have, until another is chosen. */
export function missingLayerOption(title: string, value: string): HTMLOptionElement {
  const option = new Option(textOf(title), value, true, true)
  option.disabled = true
  return option
}

function textOf(titles: string): string {
  return substitute({ titles }, kestoNls.layerChooserFromMap.gone)
}
