import symbolUtils from 'kesto/symbolUtils'
import { getSymbolTypeByGeometryType } from 'kesto/utils/fields'
import type { ChartTask } from './ChartConfig'
import type { LayerDefinition } from './ValueFormatter'

export const defaultHighlightColor = '#e0218a'

/** Completes a chart's configuration with default settings. */
export default function completeChart<Task extends ChartTask>(task: Task, layer: LayerDefinition): Task {
  // Tables aren't shown on the map, but their charts are stored with a symbol, like all others.
  const type = getSymbolTypeByGeometryType(layer.geometryType ?? '') || 'marker'
  const {
    categoryField = layer.displayField ?? '',
    labelField = getDefaultLabelField(layer),
    operation = 'sum',
    highLightColor = defaultHighlightColor,
  } = task
  const symbol = task.symbol ?? symbolUtils.getDefaultSymbol(type).toJson()
  return { ...task, categoryField, labelField, operation, highLightColor, symbol }
}

/** The field with the names of the layer's records, or their object ID field if there is none. */
export function getDefaultLabelField({ displayField, fields }: LayerDefinition): string {
  if (displayField) return displayField
  return fields?.find(({ type }) => /OID$/.test(type ?? ''))?.name ?? ''
}
