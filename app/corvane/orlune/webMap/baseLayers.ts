import type Layer from '../../layers/layer'
import { readMapService } from '../../layers/mapService'
import type WMSLayer from '../../layers/WMSLayer'
import classOf, { kindOf } from './kinds'
import type { BaseLayerEntry } from './WebMap'

const bingStyles: Record<string, string> = {
  BingMapsAerial: 'aerial',
  BingMapsRoad: 'road',
  BingMapsHybrid: 'aerialWithLabels',
}

/** Makes the layer of one entry of a web map's base map. */
export default async function baseLayer(entry: BaseLayerEntry, bingMapsKey?: string): Promise<Layer> {
  const { id, url = '', visibility, opacity, visibleLayers } = entry
  const kind = kindOf(entry)
  const options = { id, visible: visibility ?? true, opacity: opacity ?? 1 }
  const make = async (name: string, address: string, more: object = {}) =>
    new (await classOf(name))(address, { ...options, ...more })
  let layer: Layer
  if (kind === 'OpenStreetMap') {
    const { default: OpenStreetMapLayer } = await import('../../layers/OpenStreetMapLayer')
    layer = new OpenStreetMapLayer(options)
  } else if (bingStyles[kind]) {
    // These have no address of their own.
    const BingLayer = (await classOf(kind)) as unknown as new (settings: object) => Layer
    layer = new BingLayer({ ...options, bingMapsKey, mapStyle: bingStyles[kind] })
  } else if (/MapServiceLayer$/.test(kind)) {
    const resourceInfo = await readMapService(url)
    entry.resourceInfo = resourceInfo
    const isTiled = resourceInfo.singleFusedMapCache && !visibleLayers
    layer = await make(isTiled ? 'OrluneTiledMapServiceLayer' : 'OrluneDynamicMapServiceLayer', url, {
      resourceInfo,
    })
    if (visibleLayers && 'setVisibleLayers' in layer)
      (layer as unknown as { setVisibleLayers(ids: number[]): void }).setVisibleLayers(visibleLayers)
  } else {
    const { templateUrl, styleUrl, copyright, subDomains, tileInfo, tileServers, fullExtent } = entry
    const initialExtent = entry.initialExtent ?? fullExtent
    layer = await make(kind, styleUrl ?? templateUrl ?? url, {
      copyright,
      subDomains,
      tileInfo,
      tileServers,
      fullExtent,
      initialExtent,
      // A WMS knows them by name.
      visibleLayers: visibleLayers?.map(String),
    })
    if (layer.kind === 'wms') layer.once('load', () => showSome(layer as WMSLayer))
  }
  layer.title = entry.title
  layer._basemapGalleryLayerType = entry.isReference ? 'reference' : 'basemap'
  entry.layerObject = layer
  return layer
}

/** Where the service has none of the listed layers any more, all it has are better than no ground. */
function showSome(layer: WMSLayer): void {
  if (!layer.visibleLayers.length) layer.setVisibleLayers(layer.layerInfos.map(({ name }) => name))
}
