import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry, SublayerEntry, WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import { appendPath, isSameUrl } from 'corvane/urlUtils'
import findStoredLayers, { type LayerNames, updateSublayerNumbers } from '../findStoredLayers'

/** What a web map specifies for a layer or table. */
export interface WebMapDetails {
  title?: string
  popupInfo?: PopupInfo
  definitionExpression?: string
  renderer?: RendererJSON
}

type LayerSettings = Pick<SublayerEntry, 'popupInfo' | 'layerDefinition'> & { title?: string }

/** What a configuration stores of a layer: which one it is, and what the web map specified for it at that time. */
interface StoredLayer extends WebMapDetails {
  /** The ID in the map's layer model. */
  id?: string
  url?: string
  /** The URL of the service, with a slash at the end. */
  baseURL?: string
  layerId?: number | string
}

/** A layer or sublayer of the web map. */
interface WebMapLayer extends LayerNames {
  details: WebMapDetails
  /** Whether the web map has settings for the layer itself, and not only for its service. */
  isListed: boolean
}

/**
 * Updates stored layers with their current settings in the web map. If the web map lists a layer but leaves out a
 * setting, `defaults` replaces the stored one. Layers that the web map doesn't have stay as they are, because their
 * service can still be queried.
 */
export function updateFromWebMap<Stored extends StoredLayer>(
  map: CorvaneMap | undefined,
  stored: Stored[],
  defaults: WebMapDetails = {},
): Stored[] {
  const records = stored.map(({ id, title, baseURL, layerId }): LayerNames => {
    return baseURL ? { id, title, url: `${baseURL}${layerId}` } : {}
  })
  // From top to bottom.
  const webMapLayers = (webMapOf(map)?.operationalLayers ?? [])
    .flatMap((entry) => (isMapService(entry) ? sublayersOf(entry, stored) : layerOf(entry)))
    .reverse()
  const updatedRecords = updateSublayerNumbers(records, webMapLayers)
  const found = findStoredLayers(updatedRecords, webMapLayers, (layer) => layer)
  return stored.map((layer, index) => {
    const { url: storedUrl } = records[index]!
    // If another sublayer has taken this one's number, the service now returns that one.
    const hasTakenNumber = (other: (typeof found)[number], position: number) =>
      updatedRecords[position] !== records[position] && isSameUrl(other?.url, storedUrl)
    const current = found[index] ?? found.find(hasTakenNumber)
    const hasStoredUrl = isSameUrl(current?.url, updatedRecords[index]!.url)
    // If neither the URL nor the ID matches, the layer only has the same title, and may be an unrelated one.
    if (!current || !(hasStoredUrl || (layer.id && layer.id === current.id))) return layer
    const { id, url, isListed, details } = current
    const hasNewUrl = !isSameUrl(url, storedUrl)
    return { ...layer, ...(isListed && defaults), ...details, id, ...(hasNewUrl && splitLayerUrl(url!)) }
  })
}

/**
 * Like `updateFromWebMap`, but without the renderer, for settings where only the map determines how a layer is drawn.
 */
export function updateWithoutRenderer<Stored extends StoredLayer>(
  map: CorvaneMap | undefined,
  stored: Stored[],
): Stored[] {
  return updateFromWebMap(map, stored).map(({ renderer: _, ...layer }) => layer as Stored)
}

/** The parts of a layer's URL. */
export function splitLayerUrl(url: string): Required<Pick<StoredLayer, 'url' | 'baseURL' | 'layerId'>> {
  // A token in the URL may contain slashes, too.
  const baseURL = url.replace(/[^/?]*(\?.*)?$/s, '')
  return { url, baseURL, layerId: url.slice(baseURL.length) }
}

/** What the web map specifies for a table. */
export function getTableDetails(map: CorvaneMap, baseURL = '', layerId: number | string = ''): WebMapDetails {
  const entries = (webMapOf(map)?.tables ?? []) as OperationalLayerEntry[]
  const matches = entries.filter(({ url }) => isSameUrl(url, `${baseURL}${layerId}`))
  return Object.assign({}, ...matches.map(detailsOf))
}

function webMapOf(map?: CorvaneMap): WebMapJSON | undefined {
  return map?.itemInfo?.itemData as WebMapJSON | undefined
}

function isMapService({ layerType }: OperationalLayerEntry): boolean {
  return layerType === 'OrluneMapServiceLayer' || layerType === 'OrluneTiledMapServiceLayer'
}

/** Returns nothing for a feature collection, because it has no service to query. */
function layerOf(entry: OperationalLayerEntry): WebMapLayer[] {
  const { id, title, url } = entry
  return url ? [{ id, title, url, isListed: true, details: detailsOf(entry) }] : []
}

/** The sublayers that are known from the web map, from the service, which may not respond, or from stored layers. */
function sublayersOf(entry: OperationalLayerEntry, stored: StoredLayer[]): WebMapLayer[] {
  const { id: serviceId, url = '', layers = [], resourceInfo } = entry
  const { layers: serviceLayers = [] } = (resourceInfo ?? {}) as { layers?: SublayerEntry[] }
  const allEntries = [...layers, ...serviceLayers]
  const storedSublayers = stored.filter(({ baseURL }) => isSameUrl(baseURL, url))
  const numbers = new Set([
    ...allEntries.map(({ id }) => id),
    ...storedSublayers.map(({ layerId }) => Number(layerId)),
  ])
  return [...numbers].map((number) => {
    const listed = layers.find(({ id }) => id === number)
    const title = allEntries.find(({ id, name }) => id === number && name)?.name
    const details = detailsOf({ ...listed, title })
    return { id: `${serviceId}_${number}`, title, url: appendPath(url, number), isListed: !!listed, details }
  })
}

/**
 * Contains only settings that exist, because they override stored ones. The filter is always included, so that a
 * removed one doesn't stay.
 */
function detailsOf({ title, popupInfo, layerDefinition }: LayerSettings): WebMapDetails {
  const { definitionExpression, drawingInfo } = layerDefinition ?? {}
  return {
    ...(title && { title }),
    ...(popupInfo && { popupInfo }),
    definitionExpression: definitionExpression || undefined,
    ...(drawingInfo?.renderer && { renderer: drawingInfo.renderer }),
  }
}
