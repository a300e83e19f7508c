import type { BasemapLayerJSON } from 'corvane/controls/BasemapLayer'
import addToken from 'corvane/io/addToken'
import { unreadableMessage } from 'corvane/io/readResponse'
import readDescription from 'corvane/readDescription'
import type { SpatialReferenceJSON } from 'corvane/SpatialReference'
import { isSameUrl } from 'corvane/urlUtils'
import type Portal from 'kesto/Portal'
import type { PortalItem } from 'kesto/Portal'
import portalUtils from 'kesto/portalUtils'
import wkidUtils from 'kesto/SpatialReference/wkidUtils'
import { processUrlInWidgetConfig } from 'kesto/utils/manifest'
import { locale } from 'toolkit/i18n'
import withTimeout from 'toolkit/withTimeout'

type Wkid = { wkid?: number | string }

/** A basemap, as in the configuration. */
export interface BasemapRecord {
  title?: string
  /** Without scheme and query, or relative to the widget's folder. */
  thumbnailUrl?: string | null
  /** From bottom to top. */
  layers?: BasemapLayerJSON[]
  spatialReference?: Wkid | null
}

interface WebMap {
  baseMap?: { baseMapLayers: BasemapLayerJSON[] }
  spatialReference?: SpatialReferenceJSON
}

const bingTypes = ['BingMapsAerial', 'BingMapsRoad', 'BingMapsHybrid']
const typesWithoutUrl = [...bingTypes, 'OpenStreetMap']
const webMercator = { wkid: 102100 }
/** The names of the software vendor's own accounts start with this, followed by a language. */
const vendorPrefix = 'corvane_'
/** Milliseconds that the other basemaps wait for one that doesn't respond. */
const timeout = 5000

/**
 * The portal's basemaps for a coordinate system. `onMissing` is called with the title of each one that can't be read.
 */
async function _loadPortalBaseMaps(
  portalUrl: string,
  reference?: Wkid | null,
  onMissing?: (title: string) => void,
): Promise<BasemapRecord[]> {
  const portal = portalUtils.getPortal(portalUrl)
  if (!portal) throw new Error('There is no portal.')
  const { basemapGalleryGroupQuery = '' } = await portal.loadSelfInfo()
  const q = localize(basemapGalleryGroupQuery)
  const [group] = (await portal.queryGroups({ f: 'json', q })).results
  if (!group) throw new Error('The portal has no basemap group.')
  const { results } = await group.queryItems({ start: 1, num: 100, f: 'json', q: portalUtils.webMapQueryStr })
  const records = await Promise.all(
    results.map((item) =>
      withTimeout(timeout, loadBasemap(portal, item, reference)).catch((error) => {
        console.warn(`The basemap "${item.title}" could not be loaded.`, error)
        if (item.title) onMissing?.(item.title)
      }),
    ),
  )
  return records.filter((record) => !!record?.title) as BasemapRecord[]
}

function localize(query: string): string {
  const start = query.indexOf(vendorPrefix)
  if (start < 0) return query
  const end = start + vendorPrefix.length
  return query.slice(0, end) + locale.current.slice(0, 2) + query.slice(end + 2)
}

async function loadBasemap(
  portal: Portal,
  item: PortalItem,
  reference?: Wkid | null,
): Promise<BasemapRecord | undefined> {
  const data = await portal.getItemData<WebMap | null>(item.id)
  if (!data?.baseMap) throw new Error(unreadableMessage)
  const spatialReference = await findReference(item, data)
  if (!isSameReference(reference, spatialReference)) return
  const { title, thumbnailUrl } = item
  const layers = [...data.baseMap.baseMapLayers]
  return { title, thumbnailUrl: getStanderdUrl(thumbnailUrl), layers, spatialReference }
}

async function findReference(item: PortalItem, data: WebMap): Promise<Wkid | null | undefined> {
  const storedReference =
    data.spatialReference ?? (item['spatialReference'] as Wkid | string | null | undefined)
  if (storedReference)
    return typeof storedReference === 'object' ? storedReference : { wkid: storedReference }
  const layers = data.baseMap?.baseMapLayers ?? []
  if (String(item['owner']).startsWith(vendorPrefix) || layers.some(({ type }) => type)) return webMercator
  const [first] = layers
  if (!first?.url) return null
  return (await readDescription<{ spatialReference?: Wkid }>(first.url)).spatialReference
}

/** False if either coordinate system is unknown. */
function isSameReference(one?: Wkid | null, other?: Wkid | null): boolean {
  return !!one?.wkid && !!other?.wkid && !!wkidUtils.isSameSR(Number(one.wkid), Number(other.wkid))
}

/** The URL of the layer's service, style, or tiles. Public maps that are identified by their type have none. */
function urlOf({ type = '', url, styleUrl, templateUrl }: BasemapLayerJSON): string | undefined {
  return typesWithoutUrl.includes(type) ? undefined : (styleUrl ?? templateUrl ?? url)
}

/** Whether two basemaps have the same layers in the same order. */
function compareSameBasemapByOrder({ layers: a = [] }: BasemapRecord, { layers: b = [] }: BasemapRecord) {
  return (
    a.length === b.length &&
    a.every((layer, index) => {
      const other = b[index]!
      if ((layer.type ?? '') !== (other.type ?? '')) return false
      const [url, otherUrl] = [urlOf(layer), urlOf(other)]
      return (!url && !otherUrl) || isSameUrl(url, otherUrl)
    })
  )
}

/** Whether two basemaps show the same services, in any order. */
function compareSameBasemap(one: BasemapRecord, other: BasemapRecord): boolean {
  const [a, b] = [one, other].map(({ layers = [] }) => layers.flatMap((layer) => urlOf(layer) || []))
  const isIn = (urls: string[]) => (url: string) => urls.some((other) => isSameUrl(url, other))
  return a!.every(isIn(b!)) && b!.every(isIn(a!))
}

function isBingMap(basemap?: BasemapRecord | null): boolean {
  return !!basemap?.layers?.some(({ type = '' }) => bingTypes.includes(type))
}

/** Whether any layer has a type. Only map services and image services have none. */
function isNoUrlLayerMap(basemap?: BasemapRecord | null): boolean {
  return !!basemap?.layers?.some(({ type }) => type)
}

function removeUrlQuery(url?: string | null): string | null {
  if (!url) return null
  return /^(http|\/\/)/.test(url) && url.includes('?') ? url.split('?')[0]!.replace(/\/+$/, '') : url
}

/** Removes the scheme and query from a thumbnail's URL: the page's scheme applies, and no token is stored. */
function getStanderdUrl(url?: string | null): string | null {
  return removeUrlQuery(url)?.replace(/^https?:(?=\/\/)/i, '') ?? null
}

/** The URL to load a thumbnail from. Private ones need the user's token. */
function getThumbnail(url: string | null | undefined, folderUrl: string): string {
  if (!url) return `${folderUrl}images/default.jpg`
  return addToken(processUrlInWidgetConfig(url, folderUrl))
}

/** Functions for both the widget and its settings page. */
export default {
  _loadPortalBaseMaps,
  isSameReference,
  compareSameBasemapByOrder,
  compareSameBasemap,
  isBingMap,
  isNoUrlLayerMap,
  getThumbnail,
  removeUrlQuery,
  getStanderdUrl,
}
