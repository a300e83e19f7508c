import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry, SublayerEntry, WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import { appendPath, isSameAddress } from 'corvane/urlUtils'
import findStoredLayers, { type LayerNames, renumbered } from '../findStoredLayers'

/** What a web map says of a layer or table. */
export interface WebMapDetails {
  title?: string
  popupInfo?: PopupInfo
  definitionExpression?: string
  renderer?: RendererJSON
}

type Described = Pick<SublayerEntry, 'popupInfo' | 'layerDefinition'> & { title?: string }

/** What a configuration says of a layer: which it is, and what the web map said of it then. */
interface StoredLayer extends WebMapDetails {
  /** In the map's layer model. */
  id?: string
  url?: string
  /** The address of the service, with a slash at its end. */
  baseURL?: string
  layerId?: number | string
}

/** A layer or sublayer that the web map names. */
interface ShownLayer extends LayerNames {
  details: WebMapDetails
  /** Whether the web map says something of it, and not only of its service. */
  isListed: boolean
}

/**
 * The stored layers as the map's web map has them now; of one that it lists, `usual` holds where it says nothing. What
 * it doesn't have stays as it is stored: its service can be asked all the same.
 */
export function asOnMap<Stored extends StoredLayer>(
  map: CorvaneMap | undefined,
  stored: Stored[],
  usual: WebMapDetails = {},
): Stored[] {
  const records = stored.map(({ id, title, baseURL, layerId }): LayerNames => {
    return baseURL ? { id, title, url: `${baseURL}${layerId}` } : {}
  })
  // The top one first.
  const shown = (webMapOf(map)?.operationalLayers ?? [])
    .flatMap((entry) => (isMapService(entry) ? sublayersOf(entry, stored) : layerOf(entry)))
    .reverse()
  const present = renumbered(records, shown)
  const found = findStoredLayers(present, shown, (layer) => layer)
  return stored.map((layer, index) => {
    const { url: place } = records[index]!
    // Where another one has moved to, the service answers with that one.
    const isMovedThere = (other: (typeof found)[number], at: number) =>
      present[at] !== records[at] && isSameAddress(other?.url, place)
    const now = found[index] ?? found.find(isMovedThere)
    const isThere = isSameAddress(now?.url, present[index]!.url)
    // A mere namesake elsewhere may be any other layer.
    if (!now || !(isThere || (layer.id && layer.id === now.id))) return layer
    const { id, url, isListed, details } = now
    const isMoved = !isSameAddress(url, place)
    return { ...layer, ...(isListed && usual), ...details, id, ...(isMoved && placeOf(url!)) }
  })
}

/** The same, to be stored where the map alone knows how the layer is drawn. */
export function undrawn<Stored extends StoredLayer>(map: CorvaneMap | undefined, stored: Stored[]): Stored[] {
  return asOnMap(map, stored).map(({ renderer: _, ...layer }) => layer as Stored)
}

/** The parts of a layer's address. */
export function placeOf(url: string): Required<Pick<StoredLayer, 'url' | 'baseURL' | 'layerId'>> {
  // A token may have slashes, too.
  const baseURL = url.replace(/[^/?]*(\?.*)?$/s, '')
  return { url, baseURL, layerId: url.slice(baseURL.length) }
}

/** The same of a table. */
export function tableDetails(map: CorvaneMap, baseURL = '', layerId: number | string = ''): WebMapDetails {
  const entries = (webMapOf(map)?.tables ?? []) as OperationalLayerEntry[]
  const own = entries.filter(({ url }) => isSameAddress(url, `${baseURL}${layerId}`))
  return Object.assign({}, ...own.map(detailsOf))
}

function webMapOf(map?: CorvaneMap): WebMapJSON | undefined {
  return map?.itemInfo?.itemData as WebMapJSON | undefined
}

function isMapService({ layerType }: OperationalLayerEntry): boolean {
  return layerType === 'OrluneMapServiceLayer' || layerType === 'OrluneTiledMapServiceLayer'
}

/** None for a collection, which no service answers for. */
function layerOf(entry: OperationalLayerEntry): ShownLayer[] {
  const { id, title, url } = entry
  return url ? [{ id, title, url, isListed: true, details: detailsOf(entry) }] : []
}

/** Those that are named by the web map or the service, which may be silent, or stored. */
function sublayersOf(entry: OperationalLayerEntry, stored: StoredLayer[]): ShownLayer[] {
  const { id: service, url = '', layers = [], resourceInfo } = entry
  const { layers: described = [] } = (resourceInfo ?? {}) as { layers?: SublayerEntry[] }
  const named = [...layers, ...described]
  const own = stored.filter(({ baseURL }) => isSameAddress(baseURL, url))
  const numbers = new Set([...named.map(({ id }) => id), ...own.map(({ layerId }) => Number(layerId))])
  return [...numbers].map((number) => {
    const listed = layers.find(({ id }) => id === number)
    const title = named.find(({ id, name }) => id === number && name)?.name
    const details = detailsOf({ ...listed, title })
    return { id: `${service}_${number}`, title, url: appendPath(url, number), isListed: !!listed, details }
  })
}

/** Only what is there: it is laid over what a configuration has. A filter that was taken out is no more. */
function detailsOf({ title, popupInfo, layerDefinition }: Described): WebMapDetails {
  const { definitionExpression, drawingInfo } = layerDefinition ?? {}
  return {
    ...(title && { title }),
    ...(popupInfo && { popupInfo }),
    definitionExpression: definitionExpression || undefined,
    ...(drawingInfo?.renderer && { renderer: drawingInfo.renderer }),
  }
}
