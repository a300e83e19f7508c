import type { LayerKind } from 'corvane/layers/layer'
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
import { isPlaceholder, type LayerInfoOptions, type OperLayer } from './records'

type LayerInfoClass = new (operLayer: OperLayer, map: CorvaneMap, options: LayerInfoOptions) => LayerInfo

const classesByKind: Record<LayerKind, LayerInfoClass | null> = {
  document: LayerInfoForKML,
  feed: LayerInfoForGeoRSS,
  mapService: LayerInfoForMapService,
  image: LayerInfoForDefaultImage,
  stream: LayerInfoForDefaultStream,
  wms: LayerInfoForWMS,
  single: null,
}

const classesBySelfType: Record<string, LayerInfoClass> = {
  mapservice_dynamic: LayerInfoForDefaultDynamic,
  mapservice_tiled: LayerInfoForDefaultTile,
  mapservice_dynamic_group: LayerInfoForGroup,
  wms: LayerInfoForDefaultWMS,
  table: LayerInfoForDefaultTable,
}

/** Each map has its own factory, so that requesting one map's layers doesn't affect those of another. */
const factories = new WeakMap<CorvaneMap, LayerInfoFactory>()
let latest: LayerInfoFactory | undefined

/** Creates the kind of `LayerInfo` that fits a layer. */
export default class LayerInfoFactory {
  /** The factory of a map, or the one that was requested last. The options of the first call apply to all. */
  static getInstance(map?: CorvaneMap, options?: LayerInfoOptions): LayerInfoFactory {
    const existing = map ? factories.get(map) : latest
    latest = existing ?? new LayerInfoFactory(map!, latest?.options ?? options)
    if (map) factories.set(map, latest)
    return latest
  }

  constructor(
    readonly map: CorvaneMap,
    readonly options: LayerInfoOptions = {},
  ) {}

  /** Resolves at once, because this module already contains all variants. */
  init(): Promise<void> {
    return Promise.resolve()
  }

  create(operLayer: OperLayer): LayerInfo {
    const { layerObject, selfType = '' } = operLayer
    const options = { ...this.options, create: (record: OperLayer) => this.create(record) }
    const make = (Class: LayerInfoClass) => new Class(operLayer, this.map, options)
    if (operLayer.featureCollection) return make(LayerInfoForCollection)
    const kind = layerObject && !isPlaceholder(layerObject) ? layerObject.kind : 'single'
    const Variant = classesByKind[kind]
    // A sublayer of a WMS has the layer object of the whole service, which draws it.
    if (Variant && !(kind === 'wms' && selfType)) return make(Variant)
    if ((layerObject as { type?: string } | undefined)?.type === 'Table') operLayer.selfType = 'table'
    if (operLayer.selfType === 'mapservice_tiled_group')
      return new LayerInfoForGroup(operLayer, this.map, options, true)
    return make(classesBySelfType[operLayer.selfType ?? ''] ?? LayerInfoForDefault)
  }
}
