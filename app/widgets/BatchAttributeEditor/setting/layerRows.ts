import type { PopupFieldInfo } from 'corvane/controls/popup/PopupInfo'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type CorvaneMap from 'corvane/map'
import type BatchConfig from '../BatchConfig'
import type { CommonField, LayerRecord } from '../BatchConfig'
import { findStoredLayers, getFeatureLayers, isEditable, type MapLayer } from '../mapLayers'

/** A layer of the map, with its configuration. */
export interface LayerRow extends MapLayer {
  record: LayerRecord
  isUpdateLayer: boolean
  isSelectByLayer: boolean
}

export interface FieldRow extends CommonField {
  isSelected: boolean
}

export function createLayerRows(
  map: CorvaneMap,
  { updateLayers = [], selectByLayer = {} }: BatchConfig,
): LayerRow[] {
  const layers = findStoredLayers(updateLayers, map)
  const [storedLayer] = findStoredLayers([selectByLayer], map)
  return getFeatureLayers(map).map((entry) => {
    const updateRecord = updateLayers[layers.indexOf(entry.layer)]
    const isSelectByLayer = storedLayer === entry.layer
    const record = updateRecord ?? (isSelectByLayer ? selectByLayer : {})
    return {
      ...entry,
      record: structuredClone(record),
      isUpdateLayer: !!updateRecord && entry.layer.isEditable(),
      isSelectByLayer,
    }
  })
}

/**
 * The fields that can be edited in all these layers. Configured ones come first, with their labels and in their order.
 */
export function createFieldRows(layers: LayerRow[], configured: CommonField[]): FieldRow[] {
  const [first, ...others] = layers.map((entry) => entry.fieldInfos.filter((info) => isEditable(entry, info)))
  const common = others.reduce(intersectFields, first ?? [])
  const isCommon = ({ name }: CommonField) => common.some(({ fieldName }) => fieldName === name)
  const names = common.map(({ fieldName }) => fieldName)
  const selected = withLayerFieldNames({ fields: configured }, names).fields.filter(isCommon)
  const isConfigured = ({ fieldName }: PopupFieldInfo) => selected.some(({ name }) => name === fieldName)
  const labelOf = (field: string) => common.find(({ fieldName }) => fieldName === field)?.label || field
  return [
    ...selected.map((field) => ({ ...field, alias: field.alias || labelOf(field.name), isSelected: true })),
    ...common
      .filter((info) => !isConfigured(info))
      .map(({ fieldName, label }) => ({ name: fieldName, alias: label || fieldName, isSelected: false })),
  ]
}

function intersectFields(fields: PopupFieldInfo[], others: PopupFieldInfo[]): PopupFieldInfo[] {
  return fields.filter(({ fieldName }) => others.some((other) => other.fieldName === fieldName))
}
