import type Layer from '../../layers/layer'
import whenLoaded from '../../layers/whenLoaded'
import createBaseLayer from '../../orlune/webMap/baseLayers'
import loadLayerClass from '../../orlune/webMap/loadLayerClass'
import type { BaseLayerEntry } from '../../orlune/webMap/WebMap'
import type BasemapLayer from '../BasemapLayer'

interface LayerContext {
  bingMapsKey?: string
  /** Whether the map can show cached tiles. */
  canShowTiles: boolean
}

/** Creates the map's layer for a basemap layer. Null if its service is neither a map nor an image service. */
export default async function makeLayer(
  basemapLayer: BasemapLayer,
  { bingMapsKey, canShowTiles }: LayerContext,
): Promise<Layer | null> {
  const { type, url = '', visibleLayers, displayLevels, exclusionAreas } = basemapLayer
  const options = { opacity: basemapLayer.opacity ?? 1, visible: true }
  // Wait until it has loaded, so that a broken layer doesn't replace a working one.
  if (type) return whenLoaded(await createBaseLayer(toTypedEntry(basemapLayer, type), bingMapsKey))
  const resourceInfo = basemapLayer.serviceInfoResponse ?? {}
  if ('mapName' in resourceInfo) {
    // Cached tiles always show all sublayers.
    if (resourceInfo.singleFusedMapCache && canShowTiles && !visibleLayers)
      return new (await loadLayerClass('OrluneTiledMapServiceLayer'))(url, {
        ...options,
        resourceInfo,
        displayLevels,
        exclusionAreas,
      })
    const layer = new (await loadLayerClass('OrluneDynamicMapServiceLayer'))(url, {
      ...options,
      resourceInfo,
    })
    if (visibleLayers)
      (layer as unknown as { setVisibleLayers(ids: number[]): void }).setVisibleLayers(visibleLayers)
    return layer
  }
  if ('pixelSizeX' in resourceInfo) {
    // Show the first three bands as red, green, and blue. A fourth would be used as transparency.
    const bandIds = basemapLayer.bandIds ?? (Number(resourceInfo.bandCount) > 3 ? [0, 1, 2] : undefined)
    return new (await loadLayerClass('OrluneImageServiceLayer'))(url, { ...options, resourceInfo, bandIds })
  }
  return null
}

/** The layer as stored in a web map. */
export function toWebMapEntry(basemapLayer: BasemapLayer): BaseLayerEntry {
  const { type, url, opacity, isReference, visibleLayers } = basemapLayer
  return type ? toTypedEntry(basemapLayer, type) : { url, opacity, isReference, visibleLayers }
}

function toTypedEntry(basemapLayer: BasemapLayer, type: string) {
  const { opacity = 1, isReference, templateUrl, url, copyright, subDomains } = basemapLayer
  const { fullExtent, initialExtent, tileInfo, tileServers, styleUrl, visibleLayers } = basemapLayer
  const isBing = type.includes('BingMaps')
  return {
    id: type === 'OpenStreetMap' ? 'layer_osm' : isBing ? 'layer_bing' : undefined,
    type: isBing && !/^BingMaps(Aerial|Road)$/.test(type) ? 'BingMapsHybrid' : type,
    opacity,
    isReference,
    templateUrl,
    url,
    copyright,
    subDomains,
    fullExtent,
    initialExtent,
    tileInfo,
    tileServers,
    styleUrl,
    visibleLayers,
  }
}
