import type CorvaneMap from 'corvane/map'
import request from 'corvane/request'
import worldGeocoder from 'corvane/tasks/worldGeocoder'
import type { LiveAppConfig } from 'kesto/AppConfig'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import portalUtils from 'kesto/portalUtils'
import withTimeout from 'toolkit/withTimeout'
import { defaults, type LayerSource, type LocatorSource, type SearchConfig } from './SearchConfig'

/** How long to wait for the portal, a layer, or a geocoder, in milliseconds. */
export const sourceTimeout = 5000

/** Where to look for sources. */
export interface SearchContext {
  map: CorvaneMap
  layerInfosObj: LayerInfos
  appConfig: LiveAppConfig
  /** Called if the portal can't list its geocoders. */
  onPortalFailure: () => void
}

interface SearchLayer {
  id: string
  /** The ID of a sublayer, if the layer is a map service. */
  subLayer?: number
  field?: { name: string; exactMatch?: boolean }
}

/** A web map's own search settings. */
interface WebMapSearch {
  enabled?: boolean
  hintText?: string
  layers?: SearchLayer[]
}

interface Geocoder {
  url: string
  name?: string
  placeholder?: string
  singleLineFieldName?: string
}

/** The parts of a geocoding service's description that are needed here. */
export interface GeocoderDescription {
  singleLineAddressField?: { name?: string }
  capabilities?: string
}

/** Finds the sources to search, for the widget and its settings page. */
const utils = {
  /** Returns the configuration as it is, or if it has no sources, one with those of the web map and the portal. */
  async getConfigInfo(config: SearchConfig, context: SearchContext): Promise<SearchConfig> {
    const { sources = [], upgradeFromGeocoder } = config
    if (!sources.length) {
      const found = await findDefaultSources(context)
      return { allPlaceholder: '', showInfoWindowOnSelect: true, sources: found }
    }
    if (!upgradeFromGeocoder || !utils.searchLayer(context.map)) return config
    return { ...config, sources: [...createWebMapSources(context), ...sources] }
  },

  /** Such as "World" for ".../World/GeocodeServer". */
  getGeocoderName(url: unknown): string {
    return (typeof url === 'string' && url.split('/').at(-2)) || 'geocoder'
  },

  hasAppSearchInfo(map: CorvaneMap): boolean {
    return !!getWebMapSearch(map)
  },

  /** Whether the web map specifies layers to search. */
  searchLayer(map: CorvaneMap): boolean {
    const { enabled, layers } = getWebMapSearch(map) ?? {}
    return enabled === true && !!layers?.length
  },

  async describeGeocoder(url: string, signal?: AbortSignal): Promise<GeocoderDescription> {
    if (worldGeocoder.matchesUrl(url)) return worldGeocoder.description
    return request<GeocoderDescription>({
      url,
      content: { f: 'json' },
      handleAs: 'json',
      callbackParamName: 'callback',
      signal,
      timeout: sourceTimeout,
    })
  },
}

export default utils

function getWebMapSearch({ itemInfo }: CorvaneMap): WebMapSearch | undefined {
  const properties = itemInfo?.itemData.applicationProperties as { viewing?: { search?: WebMapSearch } }
  return properties?.viewing?.search
}

async function findDefaultSources(context: SearchContext) {
  const fromWebMap = utils.searchLayer(context.map) ? createWebMapSources(context) : []
  const { appConfig, onPortalFailure } = context
  try {
    const portalInfo = await withTimeout(
      sourceTimeout,
      portalUtils.getPortalSelfInfo(appConfig.portalUrl ?? ''),
    )
    const geocoders = (portalInfo.helperServices?.['geocode'] ?? []) as unknown as Geocoder[]
    const fromPortal = await Promise.all(geocoders.filter((geocoder) => geocoder?.url).map(toLocatorSource))
    return [...fromWebMap, ...fromPortal.filter((source) => source !== null)]
  } catch (error) {
    console.error(error)
    onPortalFailure()
    return fromWebMap
  }
}

function createWebMapSources({ map, layerInfosObj }: SearchContext): LayerSource[] {
  const { layers = [], hintText = '' } = getWebMapSearch(map)!
  return layers.flatMap(({ id, subLayer, field }) => {
    const layer = map.getLayer(id)
    const layerId = subLayer === undefined ? id : `${id}_${subLayer}`
    const info = layerInfosObj.find({ id: layerId })
    if (!layer || !info || !field) return []
    const url = info.getUrl() || (subLayer === undefined ? layer.url : `${layer.url}/${subLayer}`)
    if (!url) return []
    return {
      name: info.title ?? '',
      layerId,
      url,
      placeholder: hintText,
      searchFields: [field.name],
      displayField: field.name,
      exactMatch: !!field.exactMatch,
      maxResults: defaults.maxResults,
      searchInCurrentMapExtent: false,
      type: 'query' as const,
    }
  })
}

/** Returns null if the service doesn't accept an address in a single field, or doesn't respond. */
async function toLocatorSource(geocoder: Geocoder): Promise<LocatorSource | null> {
  const { url, name = utils.getGeocoderName(url), placeholder = name } = geocoder
  const singleLineFieldName = geocoder.singleLineFieldName || (await singleLineFieldOf(url))
  if (!singleLineFieldName) return null
  return {
    name,
    url,
    singleLineFieldName,
    placeholder,
    maxResults: defaults.maxResults,
    searchInCurrentMapExtent: false,
    type: 'locator',
  }
}

async function singleLineFieldOf(url: string): Promise<string | undefined> {
  try {
    const { singleLineAddressField } = await utils.describeGeocoder(url)
    if (!singleLineAddressField?.name) console.warn(`${url} has no singleLineFieldName`)
    return singleLineAddressField?.name
  } catch (error) {
    console.error(error)
    return undefined
  }
}
