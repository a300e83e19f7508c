import type { PopupFieldInfo } from 'corvane/controls/popup/PopupInfo'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type CorvaneMap from 'corvane/map'
import type BatchConfig from '../BatchConfig'
import type { CommonField, LayerRecord } from '../BatchConfig'
import { featureLayersOf, isEditable, layersFor, type MapLayer } from '../mapLayers'

/** A layer of the map, with its configuration. */
export interface LayerRow extends MapLayer {
  record: LayerRecord
  isUpdated: boolean
  isSelectedBy: boolean
}

export interface FieldRow extends CommonField {
  isOffered: boolean
}

export function layerRowsOf(
  map: CorvaneMap,
  { updateLayers = [], selectByLayer = {} }: BatchConfig,
): LayerRow[] {
  const known = layersFor(updateLayers, map)
  const [selectedBy] = layersFor([selectByLayer], map)
  return featureLayersOf(map).map((entry) => {
    const updated = updateLayers[known.indexOf(entry.layer)]
    const isSelectedBy = selectedBy === entry.layer
    const record = updated ?? (isSelectedBy ? selectByLayer : {})
    return {
      ...entry,
      record: structuredClone(record),
      isUpdated: !!updated && entry.layer.isEditable(),
      isSelectedBy,
    }
  })
}

/**
 * The fields that can be edited in all these layers. Configured ones come first, with their labels and in their order.
 */
export function fieldRowsOf(layers: LayerRow[], configured: CommonField[]): FieldRow[] {
  const [first, ...others] = layers.map((entry) => entry.fieldInfos.filter((info) => isEditable(entry, info)))
  const common = others.reduce(inBoth, first ?? [])
  const isCommon = ({ name }: CommonField) => common.some(({ fieldName }) => fieldName === name)
  const names = common.map(({ fieldName }) => fieldName)
  const chosen = withLayerFieldNames({ fields: configured }, names).fields.filter(isCommon)
  const isChosen = ({ fieldName }: PopupFieldInfo) => chosen.some(({ name }) => name === fieldName)
  const labelOf = (field: string) => common.find(({ fieldName }) => fieldName === field)?.label || field
  return [
    ...chosen.map((field) => ({ ...field, alias: field.alias || labelOf(field.name), isOffered: true })),
    ...common
      .filter((info) => !isChosen(info))
      .map(({ fieldName, label }) => ({ name: fieldName, alias: label || fieldName, isOffered: false })),
  ]
}

function inBoth(fields: PopupFieldInfo[], others: PopupFieldInfo[]): PopupFieldInfo[] {
  return fields.filter(({ fieldName }) => others.some((other) => other.fieldName === fieldName))
}
