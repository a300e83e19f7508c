import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import withTimeout from 'toolkit/withTimeout'

/** A map layer, with the properties that tools check. */
export type MapLayer = Layer & { geometryType?: string; capabilities?: string; type?: string }

export interface LayerResult {
  layerInfosObject: LayerInfos
  layerInfos: LayerInfo[]
  /** The layer objects of the map's feature layers. */
  layerObjects: MapLayer[]
}

/** Tools ignore a layer if its service takes longer than this many milliseconds to respond. */
const timeout = 5000

const layerUtil = {
  /** Loads the map's layers for the tools. */
  async getLayerObjects(map: CorvaneMap): Promise<LayerResult> {
    const layerInfosObject = await LayerInfos.getInstance(map, map.itemInfo)
    const layerInfos: LayerInfo[] = []
    layerInfosObject.traversal((info) => {
      layerInfos.push(info)
    })
    const objects = await Promise.all(
      layerInfos.map((info) => withTimeout(timeout, info.getLayerObject()).catch(() => null)),
    )
    const layerObjects = objects.flatMap((object, index) => {
      if (!object) return []
      const layer = object as MapLayer
      if (!layer.id) layer.id = layerInfos[index]!.id
      return layer.declaredClass === 'corvane.layers.FeatureLayer' ? [layer] : []
    })
    return { layerInfosObject, layerInfos, layerObjects }
  },
}
export default layerUtil
