import { substitute } from 'corvane/lang'
import showFailure from './utils/showFailure'

/**
 * Lists the layers that a tool was set up for, but that the map doesn't have. With `onDelete`, the author can delete
 * them from the settings.
 */
export default function showMissingLayers(node: HTMLElement, layers: string[], onDelete?: () => void): void {
  const titles = [...new Set(layers)].join(', ')
  showFailure(node, titles && textOf(titles), onDelete, kestoNls.simpleTable.deleteRow)
}

/** An option that stands for a selected layer that the map doesn't have, until the author selects another one. */
export function missingLayerOption(title: string, value: string): HTMLOptionElement {
  const option = new Option(textOf(title), value, true, true)
  option.disabled = true
  return option
}

function textOf(titles: string): string {
  return substitute({ titles }, kestoNls.layerChooserFromMap.gone)
}
