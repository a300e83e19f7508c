import type FeatureLayer from 'corvane/layers/FeatureLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type CorvaneMap from 'corvane/map'
import findEditedLayers from 'kesto/findEditedLayers'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { LayerEntry } from '../EditConfig'
import { getFieldInfosFromWebmap } from '../utils'
import simpleFieldInfos from './simpleFieldInfos'

/** A layer that supports editing, and whether users may edit it. */
export interface LayerRow {
  title: string
  isEditable: boolean
  entry: LayerEntry
}

/** The map's editable layers from top to bottom, with copies of their stored settings. */
export function createLayerRows(
  map: CorvaneMap,
  model: LayerInfos,
  stored: LayerEntry[] | undefined,
): LayerRow[] {
  const layers = findEditedLayers(stored ?? [], map)
  return findEditableLayers(map).map((layer) => {
    const { id, url } = layer
    const storedEntry = withLayerFieldNames(stored?.[layers.indexOf(layer)], layer.fields)
    const fieldInfos = simpleFieldInfos(layer, getFieldInfosFromWebmap(id, model), storedEntry?.fieldInfos)
    const title = model.getLayerInfoById(id)?.title ?? layer.name ?? id
    // An entry that was stored with only a URL stays that way.
    const usesId = !storedEntry || !!storedEntry.featureLayer.id
    return {
      title,
      isEditable: storedEntry ? true : stored?.length === 0,
      entry: {
        disableGeometryUpdate: false,
        ...structuredClone(storedEntry),
        featureLayer: usesId ? { ...storedEntry?.featureLayer, id, title, url } : storedEntry.featureLayer,
        fieldInfos,
      },
    }
  })
}

/** The stored settings of layers that are missing or unavailable now. They must not get lost. */
export function unavailableEntries(map: CorvaneMap, stored: LayerEntry[] = []): LayerEntry[] {
  const layers = findEditedLayers(stored, map)
  const editable = findEditableLayers(map)
  return stored.filter((_, index) => !editable.includes(layers[index]!))
}

function findEditableLayers(map: CorvaneMap): FeatureLayer[] {
  return map.graphicsLayerIds
    .map((id) => map.getLayer(id) as FeatureLayer)
    .filter((layer) => layer.type === 'Feature Layer' && !!layer.url && layer.isEditable())
    .reverse()
}
