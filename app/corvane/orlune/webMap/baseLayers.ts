import type Layer from '../../layers/layer'
import { readMapService } from '../../layers/mapService'
import type WMSLayer from '../../layers/WMSLayer'
import loadLayerClass, { getLayerType } from './loadLayerClass'
import type { BaseLayerEntry } from './WebMap'

const bingStyles: Record<string, string> = {
  BingMapsAerial: 'aerial',
  BingMapsRoad: 'road',
  BingMapsHybrid: 'aerialWithLabels',
}

/** Creates the layer for an entry of a web map's basemap. */
export default async function createBaseLayer(entry: BaseLayerEntry, bingMapsKey?: string): Promise<Layer> {
  const { id, url = '', visibility, opacity, visibleLayers } = entry
  const kind = getLayerType(entry)
  const options = { id, visible: visibility ?? true, opacity: opacity ?? 1 }
  const createLayer = async (name: string, layerUrl: string, extraOptions: object = {}) =>
    new (await loadLayerClass(name))(layerUrl, { ...options, ...extraOptions })
  let layer: Layer
  if (kind === 'OpenStreetMap') {
    const { default: OpenStreetMapLayer } = await import('../../layers/OpenStreetMapLayer')
    layer = new OpenStreetMapLayer(options)
  } else if (bingStyles[kind]) {
    // These layers have no URL.
    const BingLayer = (await loadLayerClass(kind)) as unknown as new (settings: object) => Layer
    layer = new BingLayer({ ...options, bingMapsKey, mapStyle: bingStyles[kind] })
  } else if (/MapServiceLayer$/.test(kind)) {
    const resourceInfo = await readMapService(url)
    entry.resourceInfo = resourceInfo
    const isTiled = resourceInfo.singleFusedMapCache && !visibleLayers
    layer = await createLayer(isTiled ? 'OrluneTiledMapServiceLayer' : 'OrluneDynamicMapServiceLayer', url, {
      resourceInfo,
    })
    if (visibleLayers && 'setVisibleLayers' in layer)
      (layer as unknown as { setVisibleLayers(ids: number[]): void }).setVisibleLayers(visibleLayers)
  } else {
    const { templateUrl, styleUrl, copyright, subDomains, tileInfo, tileServers, fullExtent } = entry
    const initialExtent = entry.initialExtent ?? fullExtent
    layer = await createLayer(kind, styleUrl ?? templateUrl ?? url, {
      copyright,
      subDomains,
      tileInfo,
      tileServers,
      fullExtent,
      initialExtent,
      // A WMS identifies its layers by name.
      visibleLayers: visibleLayers?.map(String),
    })
    if (layer.kind === 'wms') layer.once('load', () => ensureVisibleLayers(layer as WMSLayer))
  }
  layer.title = entry.title
  layer._basemapGalleryLayerType = entry.isReference ? 'reference' : 'basemap'
  entry.layerObject = layer
  return layer
}

/** If the service no longer has any of the listed layers, shows all of them instead of an empty basemap. */
function ensureVisibleLayers(layer: WMSLayer): void {
  if (!layer.visibleLayers.length) layer.setVisibleLayers(layer.layerInfos.map(({ name }) => name))
}
