import type FeatureLayer from 'corvane/layers/FeatureLayer'
import withOwnNames from 'corvane/layers/withOwnNames'
import type CorvaneMap from 'corvane/map'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { LayerEntry } from '../EditConfig'
import { getFieldInfosFromWebmap, layerIdOf } from '../utils'
import simpleFieldInfos from './simpleFieldInfos'

/** A layer that can be edited, and whether it may be. */
export interface LayerRow {
  title: string
  isEditable: boolean
  entry: LayerEntry
}

/** The map's editable layers, the top one first, with copies of what was stored for them. */
export function editableLayers(
  map: CorvaneMap,
  layerInfos: LayerInfos,
  stored: LayerEntry[] | undefined,
): LayerRow[] {
  return editableOn(map).map((layer) => {
    const { id } = layer
    const known = withOwnNames(
      stored?.find((entry) => layerIdOf(entry, layerInfos) === id),
      layer.fields,
    )
    const fieldInfos = simpleFieldInfos(layer, getFieldInfosFromWebmap(id, layerInfos), known?.fieldInfos)
    return {
      title: layerInfos.getLayerInfoById(id)?.title ?? layer.name ?? id,
      isEditable: known ? true : stored?.length === 0,
      entry: known
        ? { ...structuredClone(known), fieldInfos }
        : { featureLayer: { id }, disableGeometryUpdate: false, fieldInfos },
    }
  })
}

/** What was stored for layers that can't be shown now, since their services don't answer: it must not get lost. */
export function missingLayers(
  map: CorvaneMap,
  layerInfos: LayerInfos,
  stored: LayerEntry[] | undefined,
): LayerEntry[] {
  const expected = new Set(map.itemInfo?.itemData.operationalLayers?.map(({ id }) => id))
  return (stored ?? []).filter((entry) => {
    const id = layerIdOf(entry, layerInfos)
    return id ? expected.has(id) && !map.getLayer(id)?.loaded : true
  })
}

function editableOn(map: CorvaneMap): FeatureLayer[] {
  return map.graphicsLayerIds
    .map((id) => map.getLayer(id) as FeatureLayer)
    .filter((layer) => layer.type === 'Feature Layer' && !!layer.url && layer.isEditable())
    .reverse()
}
