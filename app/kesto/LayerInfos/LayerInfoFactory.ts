import type CorvaneMap from 'corvane/map'
import type LayerInfo from './LayerInfo'
import LayerInfoForCollection from './LayerInfoForCollection'
import LayerInfoForDefault from './LayerInfoForDefault'
import LayerInfoForDefaultDynamic from './LayerInfoForDefaultDynamic'
import LayerInfoForDefaultImage from './LayerInfoForDefaultImage'
import LayerInfoForDefaultStream from './LayerInfoForDefaultStream'
import LayerInfoForDefaultTable from './LayerInfoForDefaultTable'
import LayerInfoForDefaultTile from './LayerInfoForDefaultTile'
import LayerInfoForDefaultWMS from './LayerInfoForDefaultWMS'
import LayerInfoForGeoRSS from './LayerInfoForGeoRSS'
import LayerInfoForGroup from './LayerInfoForGroup'
import LayerInfoForKML from './LayerInfoForKML'
import LayerInfoForMapService from './LayerInfoForMapService'
import LayerInfoForWMS from './LayerInfoForWMS'
import type { LayerOptions, OperLayer } from './records'

interface Options {
  layerOptions?: LayerOptions | null
}

type Variant = new (operLayer: OperLayer, map: CorvaneMap, options: Options) => LayerInfo

const byClass: Record<string, Variant> = {
  'corvane.layers.KMLLayer': LayerInfoForKML,
  'corvane.layers.GeoRSSLayer': LayerInfoForGeoRSS,
  'corvane.layers.OrluneDynamicMapServiceLayer': LayerInfoForMapService,
  'corvane.layers.OrluneTiledMapServiceLayer': LayerInfoForMapService,
  'corvane.layers.OrluneImageServiceLayer': LayerInfoForDefaultImage,
  'corvane.layers.OrluneImageServiceVectorLayer': LayerInfoForDefaultImage,
  'corvane.layers.StreamLayer': LayerInfoForDefaultStream,
}

const bySelfType: Record<string, Variant> = {
  mapservice_dynamic: LayerInfoForDefaultDynamic,
  mapservice_tiled: LayerInfoForDefaultTile,
  mapservice_dynamic_group: LayerInfoForGroup,
  wms: LayerInfoForDefaultWMS,
  table: LayerInfoForDefaultTable,
}

let instance: LayerInfoFactory | undefined

/** Chooses the variant that fits a layer. */
export default class LayerInfoFactory {
  map!: CorvaneMap

  static getInstance(map?: CorvaneMap, options?: Options): LayerInfoFactory {
    instance ??= new LayerInfoFactory(options)
    if (map) instance.map = map
    return instance
  }

  constructor(readonly options: Options = {}) {}

  /** The variants come with this module, so they are ready at once. */
  init(): Promise<void> {
    return Promise.resolve()
  }

  create(operLayer: OperLayer): LayerInfo {
    const { layerObject, selfType = '' } = operLayer
    const make = (Class: Variant) => new Class(operLayer, this.map, this.options)
    if (operLayer.featureCollection) return make(LayerInfoForCollection)
    const name = layerObject?.declaredClass ?? ''
    if (name === 'corvane.layers.WMSLayer' && !selfType) return make(LayerInfoForWMS)
    if (Object.hasOwn(byClass, name)) return make(byClass[name]!)
    if ((layerObject as { type?: string } | undefined)?.type === 'Table') operLayer.selfType = 'table'
    if (operLayer.selfType === 'mapservice_tiled_group')
      return new LayerInfoForGroup(operLayer, this.map, this.options, true)
    return make(bySelfType[operLayer.selfType ?? ''] ?? LayerInfoForDefault)
  }
}
