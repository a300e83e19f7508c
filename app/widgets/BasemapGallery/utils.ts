import type { BasemapLayerJSON } from 'corvane/controls/BasemapLayer'
import addressWithToken from 'corvane/io/addressWithToken'
import { unreadable } from 'corvane/io/answer'
import readDescription from 'corvane/readDescription'
import type { SpatialReferenceJSON } from 'corvane/SpatialReference'
import { isSameAddress } from 'corvane/urlUtils'
import type Portal from 'kesto/Portal'
import type { PortalItem } from 'kesto/Portal'
import portalUtils from 'kesto/portalUtils'
import wkidUtils from 'kesto/SpatialReference/wkidUtils'
import { processUrlInWidgetConfig } from 'kesto/utils/manifest'
import { locale } from 'toolkit/i18n'
import withTimeout from 'toolkit/withTimeout'

type Wkid = { wkid?: number | string }

/** A base map as configurations, the settings page and the widget hand it to one another. */
export interface BasemapRecord {
  title?: string
  /** Without scheme and query; or below the widget's folder. */
  thumbnailUrl?: string | null
  /** The lowest comes first. */
  layers?: BasemapLayerJSON[]
  spatialReference?: Wkid | null
}

interface WebMap {
  baseMap?: { baseMapLayers: BasemapLayerJSON[] }
  spatialReference?: SpatialReferenceJSON
}

const bingTypes = ['BingMapsAerial', 'BingMapsRoad', 'BingMapsHybrid']
const withoutAddress = [...bingTypes, 'OpenStreetMap']
const webMercator = { wkid: 102100 }
/** Accounts of the maker's own begin with it, followed by a language. */
const maker = 'corvane_'
/** Milliseconds that the others wait for a base map which doesn't answer. */
const patience = 5000

/** The base maps that the portal offers for maps in this coordinate system; those that can't be read are named. */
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
  if (!group) throw new Error('The portal has no group of base maps.')
  const { results } = await group.queryItems({ start: 1, num: 100, f: 'json', q: portalUtils.webMapQueryStr })
  const records = await Promise.all(
    results.map((item) =>
      withTimeout(patience, recordOf(portal, item, reference)).catch((error) => {
        console.warn(`The base map "${item.title}" could not be read.`, error)
        if (item.title) onMissing?.(item.title)
      }),
    ),
  )
  return records.filter((record) => !!record?.title) as BasemapRecord[]
}

function localize(query: string): string {
  const at = query.indexOf(maker)
  if (at < 0) return query
  const end = at + maker.length
  return query.slice(0, end) + locale.current.slice(0, 2) + query.slice(end + 2)
}

async function recordOf(
  portal: Portal,
  item: PortalItem,
  reference?: Wkid | null,
): Promise<BasemapRecord | undefined> {
  const data = await portal.getItemData<WebMap | null>(item.id)
  if (!data?.baseMap) throw new Error(unreadable)
  const spatialReference = await referenceOf(item, data)
  if (!isSameReference(reference, spatialReference)) return
  const { title, thumbnailUrl } = item
  const layers = [...data.baseMap.baseMapLayers]
  return { title, thumbnailUrl: getStanderdUrl(thumbnailUrl), layers, spatialReference }
}

async function referenceOf(item: PortalItem, data: WebMap): Promise<Wkid | null | undefined> {
  const own = data.spatialReference ?? (item['spatialReference'] as Wkid | string | null | undefined)
  if (own) return typeof own === 'object' ? own : { wkid: own }
  const layers = data.baseMap?.baseMapLayers ?? []
  if (String(item['owner']).startsWith(maker) || layers.some(({ type }) => type)) return webMercator
  const [first] = layers
  if (!first?.url) return null
  return (await readDescription<{ spatialReference?: Wkid }>(first.url)).spatialReference
}

/** False where one of them isn't known. */
function isSameReference(one?: Wkid | null, other?: Wkid | null): boolean {
  return !!one?.wkid && !!other?.wkid && !!wkidUtils.isSameSR(Number(one.wkid), Number(other.wkid))
}

/** Of the service, or of what some kinds have in its place; maps of the open net that are known by their type have none. */
function addressOf({ type = '', url, styleUrl, templateUrl }: BasemapLayerJSON): string | undefined {
  return withoutAddress.includes(type) ? undefined : (styleUrl ?? templateUrl ?? url)
}

/** Whether two base maps have the same layers in the same order. */
function compareSameBasemapByOrder({ layers: a = [] }: BasemapRecord, { layers: b = [] }: BasemapRecord) {
  return (
    a.length === b.length &&
    a.every((layer, index) => {
      const other = b[index]!
      if ((layer.type ?? '') !== (other.type ?? '')) return false
      const [one, two] = [addressOf(layer), addressOf(other)]
      return (!one && !two) || isSameAddress(one, two)
    })
  )
}

/** Whether two base maps show the same services, in any order. */
function compareSameBasemap(one: BasemapRecord, other: BasemapRecord): boolean {
  const [a, b] = [one, other].map(({ layers = [] }) => layers.flatMap((layer) => addressOf(layer) || []))
  const isIn = (urls: string[]) => (url: string) => urls.some((other) => isSameAddress(url, other))
  return a!.every(isIn(b!)) && b!.every(isIn(a!))
}

function isBingMap(basemap?: BasemapRecord | null): boolean {
  return !!basemap?.layers?.some(({ type = '' }) => bingTypes.includes(type))
}

/** Whether not all of its layers are map and image services, which alone have no type. */
function isNoUrlLayerMap(basemap?: BasemapRecord | null): boolean {
  return !!basemap?.layers?.some(({ type }) => type)
}

function removeUrlQuery(url?: string | null): string | null {
  if (!url) return null
  return /^(http|\/\/)/.test(url) && url.includes('?') ? url.split('?')[0]!.replace(/\/+$/, '') : url
}

/** Without query and scheme, as thumbnails are stored: the page's own scheme holds, and no token is kept. */
function getStanderdUrl(url?: string | null): string | null {
  return removeUrlQuery(url)?.replace(/^https?:(?=\/\/)/i, '') ?? null
}

/** The address that a record's thumbnail is shown from. A private one needs the reader's token. */
function getThumbnail(url: string | null | undefined, folderUrl: string): string {
  if (!url) return `${folderUrl}images/default.jpg`
  return addressWithToken(processUrlInWidgetConfig(url, folderUrl))
}

/** What the widget and its settings page share. */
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
