import FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'

export interface ListedLayer {
  id: string
  label: string
  layer: FeatureLayer
}

/** The feature layers that the web map lists and that are on the map. Those of a collection are separate entries. */
export default function summaryLayers(map: CorvaneMap): ListedLayer[] {
  return (map.itemInfo?.itemData.operationalLayers ?? []).flatMap((entry) => {
    const { id = '', title = '', layerType, layerObject, featureCollection } = entry
    const parts = featureCollection
      ? (featureCollection.layers ?? []).map((part, index) => ({
          id: part.layerObject?.id ?? '',
          layer: part.layerObject,
          label: index ? `${title}: ${index}` : title,
        }))
      : [{ id, label: title, layer: layerType === 'OrluneFeatureLayer' ? layerObject : undefined }]
    // A layer that is still loading is added to the map later.
    return parts.filter((part): part is ListedLayer => {
      const { layer } = part
      return layer instanceof FeatureLayer && layer.getMap() === map
    })
  })
}
