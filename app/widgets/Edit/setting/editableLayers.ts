import type FeatureLayer from 'corvane/layers/FeatureLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type CorvaneMap from 'corvane/map'
import editedLayers from 'kesto/editedLayers'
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
export function editableLayers(
  map: CorvaneMap,
  layerInfos: LayerInfos,
  stored: LayerEntry[] | undefined,
): LayerRow[] {
  const layers = editedLayers(stored ?? [], map)
  return editableOn(map).map((layer) => {
    const { id, url } = layer
    const known = withLayerFieldNames(stored?.[layers.indexOf(layer)], layer.fields)
    const fieldInfos = simpleFieldInfos(layer, getFieldInfosFromWebmap(id, layerInfos), known?.fieldInfos)
    const title = layerInfos.getLayerInfoById(id)?.title ?? layer.name ?? id
    // An entry that was stored with only a URL stays that way.
    const isNamed = !known || !!known.featureLayer.id
    return {
      title,
      isEditable: known ? true : stored?.length === 0,
      entry: {
        disableGeometryUpdate: false,
        ...structuredClone(known),
        featureLayer: isNamed ? { ...known?.featureLayer, id, title, url } : known.featureLayer,
        fieldInfos,
      },
    }
  })
}

/** The stored settings of layers that are missing or unavailable now. They must not get lost. */
export function missingLayers(map: CorvaneMap, stored: LayerEntry[] = []): LayerEntry[] {
  const layers = editedLayers(stored, map)
  const shown = editableOn(map)
  return stored.filter((_, index) => !shown.includes(layers[index]!))
}

function editableOn(map: CorvaneMap): FeatureLayer[] {
  return map.graphicsLayerIds
    .map((id) => map.getLayer(id) as FeatureLayer)
    .filter((layer) => layer.type === 'Feature Layer' && !!layer.url && layer.isEditable())
    .reverse()
}
