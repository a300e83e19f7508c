import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import withTimeout from 'toolkit/withTimeout'

/** A layer of the map, as far as tools look at it. */
export type MapLayer = Layer & { geometryType?: string; capabilities?: string; type?: string }

export interface LayerResult {
  layerInfosObject: LayerInfos
  layerInfos: LayerInfo[]
  /** The layers of features among them. */
  layerObjects: MapLayer[]
}

/** Milliseconds; the tools do without a layer whose service takes longer. */
const patience = 5000

const layerUtil = {
  /** What the map has for tools to work with. */
  async getLayerObjects(map: CorvaneMap): Promise<LayerResult> {
    const layerInfosObject = await LayerInfos.getInstance(map, map.itemInfo)
    const layerInfos: LayerInfo[] = []
    layerInfosObject.traversal((info) => {
      layerInfos.push(info)
    })
    const objects = await Promise.all(
      layerInfos.map((info) => withTimeout(patience, info.getLayerObject()).catch(() => null)),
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
