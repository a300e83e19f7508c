import type Layer from '../../layers/layer'
import whenLoaded from '../../layers/whenLoaded'
import baseLayer from '../../orlune/webMap/baseLayers'
import classOf from '../../orlune/webMap/kinds'
import type { BaseLayerEntry } from '../../orlune/webMap/WebMap'
import type BasemapLayer from '../BasemapLayer'

interface Surroundings {
  bingMapsKey?: string
  /** Whether the map can show cached tiles. */
  takesTiles: boolean
}

/** Creates the map's layer for a basemap layer. Null if its service is neither a map nor an image service. */
export default async function makeLayer(
  record: BasemapLayer,
  { bingMapsKey, takesTiles }: Surroundings,
): Promise<Layer | null> {
  const { type, url = '', visibleLayers, displayLevels, exclusionAreas } = record
  const options = { opacity: record.opacity ?? 1, visible: true }
  // Wait until it has loaded, so that a broken layer doesn't replace a working one.
  if (type) return whenLoaded(await baseLayer(typedEntry(record, type), bingMapsKey))
  const resourceInfo = record.serviceInfoResponse ?? {}
  if ('mapName' in resourceInfo) {
    // Cached tiles always show all sublayers.
    if (resourceInfo.singleFusedMapCache && takesTiles && !visibleLayers)
      return new (await classOf('OrluneTiledMapServiceLayer'))(url, {
        ...options,
        resourceInfo,
        displayLevels,
        exclusionAreas,
      })
    const layer = new (await classOf('OrluneDynamicMapServiceLayer'))(url, { ...options, resourceInfo })
    if (visibleLayers)
      (layer as unknown as { setVisibleLayers(ids: number[]): void }).setVisibleLayers(visibleLayers)
    return layer
  }
  if ('pixelSizeX' in resourceInfo) {
    // Show the first three bands as red, green, and blue. A fourth would be used as transparency.
    const bandIds = record.bandIds ?? (Number(resourceInfo.bandCount) > 3 ? [0, 1, 2] : undefined)
    return new (await classOf('OrluneImageServiceLayer'))(url, { ...options, resourceInfo, bandIds })
  }
  return null
}

/** The layer as stored in a web map. */
export function entryOf(record: BasemapLayer): BaseLayerEntry {
  const { type, url, opacity, isReference, visibleLayers } = record
  return type ? typedEntry(record, type) : { url, opacity, isReference, visibleLayers }
}

function typedEntry(record: BasemapLayer, type: string) {
  const { opacity = 1, isReference, templateUrl, url, copyright, subDomains } = record
  const { fullExtent, initialExtent, tileInfo, tileServers, styleUrl, visibleLayers } = record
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
