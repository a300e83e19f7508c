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
  /** The map opens pop-ups by itself, whatever this says; callers still name it. */
  usePopupManager?: boolean
  /** The base map that somebody has chosen in the place of the item's. */
  baseLayers?: BaseLayerEntry[]
  /** Whoever doesn't want the map any more stops the reading of its item. */
  signal?: AbortSignal
}

/** A layer of the web map that can't be shown, and why. */
export interface LayerFailure {
  id?: string
  title?: string
  error: Error
  /** Asks for it at once; fails when it doesn't come. */
  tryAgain(): Promise<void>
}

export interface WebMapResponse {
  map: CorvaneMap
  itemInfo: { item: ItemJSON; itemData: WebMapJSON }
  /** Those that are missing now: a layer that comes after all leaves the list. */
  errors: LayerFailure[]
  bookmarks: object[]
  /** What opens pop-ups on a click: let go of the one, and attach the other to the map's "click" again. */
  clickEventHandle: { remove(): void } | null
  clickEventListener: typeof openPopupOfClick
}

/** Milliseconds for which the map waits for a layer; a later one joins when it comes. */
const patience = 4000

interface Part {
  entry: { id?: string; title?: string; url?: string; visibility?: boolean }
  /** Its place from the bottom up. */
  order: number
  /** Asks its service once more. */
  read(): Promise<Layer[]>
  layers: Promise<Layer[]>
  isOnMap: boolean
}

/** Makes the map that an item describes. Layers that fail are named in the answer, and the map stands without them. */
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

  // All services are asked at once; the base map decides what the map is like, so that comes first.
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
  // Failures are dealt with below, once there is a map.
  for (const { layers } of others) layers.catch(() => undefined)
  const end = performance.now() + patience
  const [lowest] = await settled(
    base.map(({ layers }) => layers),
    end,
  )
  // Without either the first layer says what the map is like.
  const own = lowest?.[0]?.spatialReference ?? itemData.spatialReference
  const reference = new SpatialReference(own ?? 102100)

  // Without it the map can't tell where in its own system the item's extent lies.
  await load(reference).catch((error) => console.error(error))
  // A base map that is missing can't say its system and levels, but most have the same.
  const isMissing = !!base.length && !lowest
  const map = new CorvaneMap(element, {
    ...((own || isMissing) && { spatialReference: reference }),
    ...(isMissing && reference.isWebMercator() && { lods: webMercatorTiles().lods }),
    // How the item's extent is shown says nothing of another one.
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
    // Of two tries both may bring it.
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
    // The ground, and whose it is, are seen before the other layers get to work.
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
  // A place that it is to show may be in a coordinate system that it has yet to learn.
  if (!map.loaded) await new Promise((resolve) => map.once('load', resolve))
  // The first view's tiles are asked for before whoever waits for the map gets to work.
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

/** When the page shows what is there; a page that nobody sees has no frames. */
function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve))
    setTimeout(resolve, 50)
  })
}

/** Entries without an id get the same one at each visit: what is kept of a layer is kept under it. */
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

/** The values of those that are there in time; null for the others. Fails never. */
function settled<T>(promises: Promise<T>[], end: number): Promise<(T | null)[]> {
  const late = new Promise<null>((resolve) => setTimeout(resolve, Math.max(0, end - performance.now()), null))
  return Promise.all(promises.map((promise) => Promise.race([promise.catch(() => null), late])))
}

/** A page may stand for weeks, with nobody there to load it again when a service is back. */
function keepAsking(map: CorvaneMap, part: Part, failure: unknown, join: (layers: Layer[]) => void): void {
  const again = (error: unknown) => {
    // Who didn't sign in isn't asked again and again.
    if (!map.destroyed && !part.isOnMap && !needsToken(error)) retry.schedule()
  }
  const ask = () => part.read().then(join, again)
  const retry = new Retry(ask)
  // They may have done so for this layer.
  const hearing = kernel.id.on('credential-create', () => void (part.isOnMap || ask()))
  map.on('before-unload', () => {
    retry.stop()
    hearing.remove()
  })
  again(failure)
}

/** Puts layers on a map in their order, whenever they come. */
function stacker(map: CorvaneMap): (layer: Layer, order: number) => void {
  const placed: { layer: Layer; order: number }[] = []
  map.on('layer-add', ({ layer }) => {
    // A file brings its feature layers along; they belong where the file does, not on top of all.
    const entry = placed.find((other) => other.layer === layer)
    for (const inner of entry ? layersIn(layer) : []) {
      const ids = map.graphicsLayerIds
      const below = placed.filter((other) => other.order <= entry!.order && other.layer.isGraphicsLayer)
      const highest = Math.max(-1, ...below.map((other) => ids.indexOf(other.layer.id)))
      map.reorderLayer(inner, highest + (ids.indexOf(inner.id) > highest ? 1 : 0))
      placed.push({ layer: inner, order: entry!.order })
    }
  })
  // Another base map may have been chosen before a layer of this one came.
  const isOfOtherBase = (layer: Layer) =>
    !!layer._basemapGalleryLayerType &&
    map.layers.some((other) => other._basemapGalleryLayerType && !placed.some((own) => own.layer === other))
  return (layer, order) => {
    if (map.destroyed || isOfOtherBase(layer)) return
    const below = placed.filter(
      (other) => other.order <= order && other.layer.isGraphicsLayer === layer.isGraphicsLayer,
    )
    const ids = layer.isGraphicsLayer ? map.graphicsLayerIds : map.layerIds
    // The user may have moved or removed some of them by then.
    const highest = Math.max(-1, ...below.map((other) => ids.indexOf(other.layer.id)))
    placed.push({ layer, order })
    map.addLayer(layer, highest + 1)
  }
}

function layersIn(layer: Layer): Layer[] {
  const file = layer as { getLayers?(): Layer[]; getFeatureLayers?(): Layer[] }
  return file.getLayers?.() ?? file.getFeatureLayers?.() ?? []
}

/** What the map shows first, as far as the web map says it in a way that the map understands. */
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
