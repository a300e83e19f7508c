import Extent from '../../geometry/Extent'
import { isLoaded, load } from '../../geometry/projection'
import ServiceError, { needsToken } from '../../io/ServiceError'
import kernel from '../../kernel'
import type Layer from '../../layers/layer'
import Retry from '../../layers/Retry'
import { webMercatorTiles } from '../../layers/webMercatorTiles'
import whenLoaded from '../../layers/whenLoaded'
import CorvaneMap, { type MapOptions } from '../../map'
import { openPopupOfClick } from '../../map/openPopupsOnClick'
import SpatialReference from '../../SpatialReference'
import baseLayer from './baseLayers'
import layersOf, { type ReadItem, withoutGroups } from './operationalLayers'
import type { BaseLayerEntry, ItemJSON, WebMapJSON } from './WebMap'

export interface CreateMapOptions {
  mapOptions?: MapOptions
  bingMapsKey?: string
  /** Has no effect: the map always opens pop-ups by itself. But callers still pass this. */
  usePopupManager?: boolean
  /** The basemap that the user has selected instead of the item's. */
  baseLayers?: BaseLayerEntry[]
  /** Cancels reading the item, if the map is no longer needed. */
  signal?: AbortSignal
}

/** A layer of the web map that can't be shown, and why. */
export interface LayerFailure {
  id?: string
  title?: string
  error: Error
  /** Requests the layer again now, and rejects if it still doesn't load. */
  tryAgain(): Promise<void>
}

export interface WebMapResponse {
  map: CorvaneMap
  itemInfo: { item: ItemJSON; itemData: WebMapJSON }
  /** The layers that are missing now. A layer that loads later is removed from the list. */
  errors: LayerFailure[]
  bookmarks: object[]
  /** These open pop-ups on a click. Remove the handle to prevent it. Add the listener to "click" to restore it. */
  clickEventHandle: { remove(): void } | null
  clickEventListener: typeof openPopupOfClick
}

/** Milliseconds that the map waits for a layer. If it loads later, it's added then. */
const patience = 4000

interface Part {
  entry: { id?: string; title?: string; url?: string; visibility?: boolean }
  /** Its position, from the bottom up. */
  order: number
  /** Requests the layer again. */
  read(): Promise<Layer[]>
  layers: Promise<Layer[]>
  isOnMap: boolean
}

/** Creates the map for an item. Layers that fail are listed in the result, and the map works without them. */
export default async function createMap(
  { item, itemData }: { item: ItemJSON; itemData: WebMapJSON },
  element: HTMLElement | string,
  options: CreateMapOptions,
  readItem: ReadItem,
): Promise<WebMapResponse> {
  const baseEntries = options.baseLayers ?? itemData.baseMap?.baseMapLayers ?? []
  const operational = withoutGroups(itemData.operationalLayers ?? [])
  if (itemData.operationalLayers) itemData.operationalLayers = operational
  nameEntries({ base: baseEntries, layer: operational, table: itemData.tables ?? [] })

  // Request all services at once, but wait for the basemap first, because it determines the map's coordinate system.
  const ask = (entry: Part['entry'], order: number, make: () => Promise<Layer[]>): Part => {
    const read = async () => Promise.all((await make()).map(whenLoaded))
    return { entry, order, read, layers: read(), isOnMap: false }
  }
  const base = baseEntries.map((entry, index) =>
    ask(entry, entry.isReference ? Number.MAX_SAFE_INTEGER : index - baseEntries.length, async () => [
      await baseLayer(entry, options.bingMapsKey),
    ]),
  )
  const others = operational.map((entry, order) => ask(entry, order, () => layersOf(entry, readItem)))
  // Errors are handled below, once there is a map.
  for (const { layers } of others) layers.catch(() => undefined)
  const end = performance.now() + patience
  const [lowest] = await settled(
    base.map(({ layers }) => layers),
    end,
  )
  // If neither the basemap nor the web map has a coordinate system, the map adopts that of its first layer.
  const own = lowest?.[0]?.spatialReference ?? itemData.spatialReference
  const reference = new SpatialReference(own ?? 102100)

  // The map needs the definition of its coordinate system to convert the item's extent.
  await load(reference).catch((error) => console.error(error))
  // If the basemap is missing, assume the coordinate system and levels that most basemaps have.
  const isMissing = !!base.length && !lowest
  const map = new CorvaneMap(element, {
    ...((own || isMissing) && { spatialReference: reference }),
    ...(isMissing && reference.isWebMercator() && { lods: webMercatorTiles().lods }),
    // Leave out `fitExtent`, too, if the caller specifies an extent.
    ...(!options.mapOptions?.extent && extentOf(item, itemData, reference)),
    ...options.mapOptions,
  })
  const errors: LayerFailure[] = []
  const tell = (part: Part, error?: Error) => {
    const { id, title } = part.entry
    const known = errors.findIndex((failure) => failure.id === id)
    if (known >= 0) errors.splice(known, 1)
    if (error) errors.push({ id, title, error, tryAgain: async () => join(part, await part.read()) })
    map.emit('missing-layers-change', {})
  }
  const put = stacker(map)
  const join = (part: Part, layers: Layer[]) => {
    // Two attempts may both load the layer.
    if (part.isOnMap) return
    part.isOnMap = true
    tell(part)
    const isLate = map.loaded
    for (const layer of layers) put(layer, part.order)
    if (isLate && part === base[0] && !options.mapOptions?.lods) map._takeLevelsOf(layers[0]!)
  }
  const parts = [...base, ...others]
  map._missingLayers = () => {
    const wanted = map.chosenBase ? others : parts
    const hasSecret = ({ id }: Part['entry']) =>
      errors.some((failure) => failure.id === id && needsToken(failure.error))
    return wanted
      .filter(({ entry, isOnMap }) => !isOnMap && entry.visibility !== false && !hasSecret(entry))
      .map(({ entry }) => entry.title || entry.id!)
  }
  const pending = new Set(parts)
  const show = async (part: Part) => {
    const { id, title } = part.entry
    try {
      join(part, await part.layers)
    } catch (error) {
      console.error(`The layer "${title ?? id}" can't be shown.`, error)
      if (!part.isOnMap) tell(part, error as Error)
      keepAsking(map, part, error, (layers) => join(part, layers))
    }
    pending.delete(part)
  }
  if (lowest) {
    // Show the basemap and its attribution before the other layers start working.
    await show(base[0]!)
    map.engineMap.drawNow()
    await nextFrame()
  }
  await settled([...pending].map(show), end)
  const isAsked = kernel.id.isAsking
  for (const part of pending)
    tell(
      part,
      isAsked
        ? new ServiceError('The layer will be added to the map after you sign in.', 499)
        : new Error('The service has not responded yet. The layer will be added to the map when it does.'),
    )
  await nextFrame()
  map.loadNow()
  // The initial location may be in a coordinate system that still has to load.
  if (!map.loaded) await new Promise((resolve) => map.once('load', resolve))
  // Request the tiles of the first view before callers that wait for the map start working.
  map.engineMap.drawNow()
  await new Promise((resolve) => setTimeout(resolve))
  return {
    map,
    itemInfo: { item, itemData },
    errors,
    bookmarks: itemData.bookmarks ?? [],
    clickEventHandle: map.popupsOnClick,
    clickEventListener: openPopupOfClick,
  }
}

/** Waits until the page has been drawn. Pages in the background aren't drawn, so there is a time limit. */
function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve))
    setTimeout(resolve, 50)
  })
}

/** Gives entries without an ID the same one on every visit, because data about a layer is stored by its ID. */
function nameEntries(lists: Record<string, { id?: string }[]>): void {
  const taken = new Set(Object.values(lists).flatMap((entries) => entries.map(({ id }) => id)))
  for (const [kind, entries] of Object.entries(lists)) {
    for (const [index, entry] of entries.entries()) {
      let id = `${kind}_${index}`
      while (taken.has(id)) id += '_'
      entry.id ||= id
    }
  }
}

/** The values of the promises that resolve in time, and null for the others. Never rejects. */
function settled<T>(promises: Promise<T>[], end: number): Promise<(T | null)[]> {
  const late = new Promise<null>((resolve) => setTimeout(resolve, Math.max(0, end - performance.now()), null))
  return Promise.all(promises.map((promise) => Promise.race([promise.catch(() => null), late])))
}

/** Keeps trying to load a layer: a page can be open for weeks, with no one there to reload it. */
function keepAsking(map: CorvaneMap, part: Part, failure: unknown, join: (layers: Layer[]) => void): void {
  const again = (error: unknown) => {
    // Don't keep asking a user who hasn't signed in.
    if (!map.destroyed && !part.isOnMap && !needsToken(error)) retry.schedule()
  }
  const ask = () => part.read().then(join, again)
  const retry = new Retry(ask)
  // The user may have signed in for this layer.
  const hearing = kernel.id.on('credential-create', () => void (part.isOnMap || ask()))
  map.on('before-unload', () => {
    retry.stop()
    hearing.remove()
  })
  again(failure)
}

/** Adds layers to a map in their order, no matter when they load. */
function stacker(map: CorvaneMap): (layer: Layer, order: number) => void {
  const placed: { layer: Layer; order: number }[] = []
  map.on('layer-add', ({ layer }) => {
    // A file adds its feature layers itself. Move them to the file's position instead of the top.
    const entry = placed.find((other) => other.layer === layer)
    for (const inner of entry ? layersIn(layer) : []) {
      const ids = map.graphicsLayerIds
      const below = placed.filter((other) => other.order <= entry!.order && other.layer.isGraphicsLayer)
      const highest = Math.max(-1, ...below.map((other) => ids.indexOf(other.layer.id)))
      map.reorderLayer(inner, highest + (ids.indexOf(inner.id) > highest ? 1 : 0))
      placed.push({ layer: inner, order: entry!.order })
    }
  })
  // The user may have selected another basemap before a layer of this one has loaded.
  const isOfOtherBase = (layer: Layer) =>
    !!layer._basemapGalleryLayerType &&
    map.layers.some((other) => other._basemapGalleryLayerType && !placed.some((own) => own.layer === other))
  return (layer, order) => {
    if (map.destroyed || isOfOtherBase(layer)) return
    const below = placed.filter(
      (other) => other.order <= order && other.layer.isGraphicsLayer === layer.isGraphicsLayer,
    )
    const ids = layer.isGraphicsLayer ? map.graphicsLayerIds : map.layerIds
    // The user may have moved or removed some of the layers below in the meantime.
    const highest = Math.max(-1, ...below.map((other) => ids.indexOf(other.layer.id)))
    placed.push({ layer, order })
    map.addLayer(layer, highest + 1)
  }
}

function layersIn(layer: Layer): Layer[] {
  const file = layer as { getLayers?(): Layer[]; getFeatureLayers?(): Layer[] }
  return file.getLayers?.() ?? file.getFeatureLayers?.() ?? []
}

/** The initial view from the web map or its item, if the map knows its coordinate system. */
function extentOf(item: ItemJSON, { initialState }: WebMapJSON, reference: SpatialReference): MapOptions {
  const target = initialState?.viewpoint?.targetGeometry
  if (target && 'xmin' in target && isLoaded(target.spatialReference ?? reference))
    return { extent: new Extent(target), fitExtent: true }
  const [low, high] = item.extent ?? []
  if (!low || !high || !isLoaded(reference)) return {}
  // Web Mercator ends before the poles.
  const latitude = (value: number) => Math.min(85, Math.max(-85, value))
  const extent = new Extent(low[0], latitude(low[1]), high[0], latitude(high[1]), 4326)
  return extent.getWidth() || extent.getHeight()
    ? { extent, fitExtent: true }
    : { center: extent.getCenter() }
}
