import symbolUtils from 'kesto/symbolUtils'
import { getSymbolTypeByGeometryType } from 'kesto/utils/fields'
import type { ChartTask } from './ChartConfig'
import type { LayerDefinition } from './FieldTexts'

export const defaultHighlight = '#e0218a'

/** A chart as it is configured, and in the usual way where nothing is set. */
export default function completeChart<Task extends ChartTask>(task: Task, layer: LayerDefinition): Task {
  // A table has nothing to show on the map, but its charts are stored like all others.
  const type = getSymbolTypeByGeometryType(layer.geometryType ?? '') || 'marker'
  const {
    categoryField = layer.displayField ?? '',
    labelField = usualLabelField(layer),
    operation = 'sum',
    highLightColor = defaultHighlight,
  } = task
  const symbol = task.symbol ?? symbolUtils.getDefaultSymbol(type).toJson()
  return { ...task, categoryField, labelField, operation, highLightColor, symbol }
}

/** What names the layer's records, else their number. */
export function usualLabelField({ displayField, fields }: LayerDefinition): string {
  if (displayField) return displayField
  return fields?.find(({ type }) => /OID$/.test(type ?? ''))?.name ?? ''
}
