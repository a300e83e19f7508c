import Extent from '../../geometry/Extent'
import { isLoaded, load } from '../../geometry/projection'
import ServiceError, { needsToken } from '../../io/ServiceError'
import kernel from '../../kernel'
import type Layer from '../../layers/layer'
import Retry from '../../layers/Retry'
import { webMercatorTiles } from '../../layers/webMercatorTiles'
import whenLoaded from '../../layers/whenLoaded'
import CorvaneMap, { type MapOptions } from '../../map'
import { openPopupAtClick } from '../../map/openPopupsOnClick'
import SpatialReference from '../../SpatialReference'
import createBaseLayer from './baseLayers'
import createLayers, { type ReadItem, withoutGroups } from './operationalLayers'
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
  clickEventListener: typeof openPopupAtClick
}

/** Milliseconds that the map waits for a layer. If it loads later, it's added then. */
const loadTimeout = 4000

interface LoadTask {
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
  assignIds({ base: baseEntries, layer: operational, table: itemData.tables ?? [] })

  // Request all services at once, but wait for the basemap first, because it determines the map's coordinate system.
  const startLoading = (
    entry: LoadTask['entry'],
    order: number,
    create: () => Promise<Layer[]>,
  ): LoadTask => {
    const read = async () => Promise.all((await create()).map(whenLoaded))
    return { entry, order, read, layers: read(), isOnMap: false }
  }
  const base = baseEntries.map((entry, index) =>
    startLoading(
      entry,
      entry.isReference ? Number.MAX_SAFE_INTEGER : index - baseEntries.length,
      async () => [await createBaseLayer(entry, options.bingMapsKey)],
    ),
  )
  const others = operational.map((entry, order) =>
    startLoading(entry, order, () => createLayers(entry, readItem)),
  )
  // Errors are handled below, once there is a map.
  for (const { layers } of others) layers.catch(() => undefined)
  const deadline = performance.now() + loadTimeout
  const [lowest] = await settleUntil(
    base.map(({ layers }) => layers),
    deadline,
  )
  // If neither the basemap nor the web map has a coordinate system, the map adopts that of its first layer.
  const specifiedReference = lowest?.[0]?.spatialReference ?? itemData.spatialReference
  const reference = new SpatialReference(specifiedReference ?? 102100)

  // The map needs the definition of its coordinate system to convert the item's extent.
  await load(reference).catch((error) => console.error(error))
  // If the basemap is missing, assume the coordinate system and levels that most basemaps have.
  const isBasemapMissing = !!base.length && !lowest
  const map = new CorvaneMap(element, {
    ...((specifiedReference || isBasemapMissing) && { spatialReference: reference }),
    ...(isBasemapMissing && reference.isWebMercator() && { lods: webMercatorTiles().lods }),
    // Leave out `fitExtent`, too, if the caller specifies an extent.
    ...(!options.mapOptions?.extent && getInitialView(item, itemData, reference)),
    ...options.mapOptions,
  })
  const errors: LayerFailure[] = []
  const updateErrors = (task: LoadTask, error?: Error) => {
    const { id, title } = task.entry
    const index = errors.findIndex((failure) => failure.id === id)
    if (index >= 0) errors.splice(index, 1)
    if (error) errors.push({ id, title, error, tryAgain: async () => addToMap(task, await task.read()) })
    map.emit('missing-layers-change', {})
  }
  const addInOrder = createStacker(map)
  const addToMap = (task: LoadTask, layers: Layer[]) => {
    // Two attempts may both load the layer.
    if (task.isOnMap) return
    task.isOnMap = true
    updateErrors(task)
    const isLate = map.loaded
    for (const layer of layers) addInOrder(layer, task.order)
    if (isLate && task === base[0] && !options.mapOptions?.lods) map._adoptLevelsOf(layers[0]!)
  }
  const tasks = [...base, ...others]
  map._missingLayers = () => {
    const expected = map.selectedBasemap ? others : tasks
    const needsSignIn = ({ id }: LoadTask['entry']) =>
      errors.some((failure) => failure.id === id && needsToken(failure.error))
    return expected
      .filter(({ entry, isOnMap }) => !isOnMap && entry.visibility !== false && !needsSignIn(entry))
      .map(({ entry }) => entry.title || entry.id!)
  }
  const pending = new Set(tasks)
  const show = async (task: LoadTask) => {
    const { id, title } = task.entry
    try {
      addToMap(task, await task.layers)
    } catch (error) {
      console.error(`The layer "${title ?? id}" can't be shown.`, error)
      if (!task.isOnMap) updateErrors(task, error as Error)
      retryLoading(map, task, error, (layers) => addToMap(task, layers))
    }
    pending.delete(task)
  }
  if (lowest) {
    // Show the basemap and its attribution before the other layers start working.
    await show(base[0]!)
    map.engineMap.drawNow()
    await nextFrame()
  }
  await settleUntil([...pending].map(show), deadline)
  const isSigningIn = kernel.id.isPrompting
  for (const task of pending)
    updateErrors(
      task,
      isSigningIn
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
    clickEventListener: openPopupAtClick,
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
function assignIds(lists: Record<string, { id?: string }[]>): void {
  const usedIds = new Set(Object.values(lists).flatMap((entries) => entries.map(({ id }) => id)))
  for (const [kind, entries] of Object.entries(lists)) {
    for (const [index, entry] of entries.entries()) {
      let id = `${kind}_${index}`
      while (usedIds.has(id)) id += '_'
      entry.id ||= id
    }
  }
}

/** The values of the promises that resolve in time, and null for the others. Never rejects. */
function settleUntil<T>(promises: Promise<T>[], deadline: number): Promise<(T | null)[]> {
  const timeout = new Promise<null>((resolve) =>
    setTimeout(resolve, Math.max(0, deadline - performance.now()), null),
  )
  return Promise.all(promises.map((promise) => Promise.race([promise.catch(() => null), timeout])))
}

/** Keeps trying to load a layer: a page can be open for weeks, with no one there to reload it. */
function retryLoading(
  map: CorvaneMap,
  task: LoadTask,
  failure: unknown,
  addToMap: (layers: Layer[]) => void,
): void {
  const retryLater = (error: unknown) => {
    // Don't keep asking a user who hasn't signed in.
    if (!map.destroyed && !task.isOnMap && !needsToken(error)) retry.schedule()
  }
  const reload = () => task.read().then(addToMap, retryLater)
  const retry = new Retry(reload)
  // The user may have signed in for this layer.
  const handle = kernel.id.on('credential-create', () => void (task.isOnMap || reload()))
  map.on('before-unload', () => {
    retry.stop()
    handle.remove()
  })
  retryLater(failure)
}

/** Adds layers to a map in their order, no matter when they load. */
function createStacker(map: CorvaneMap): (layer: Layer, order: number) => void {
  const added: { layer: Layer; order: number }[] = []
  map.on('layer-add', ({ layer }) => {
    // A file adds its feature layers itself. Move them to the file's position instead of the top.
    const entry = added.find((other) => other.layer === layer)
    for (const inner of entry ? layersIn(layer) : []) {
      const ids = map.graphicsLayerIds
      const below = added.filter((other) => other.order <= entry!.order && other.layer.isGraphicsLayer)
      const topIndex = Math.max(-1, ...below.map((other) => ids.indexOf(other.layer.id)))
      map.reorderLayer(inner, topIndex + (ids.indexOf(inner.id) > topIndex ? 1 : 0))
      added.push({ layer: inner, order: entry!.order })
    }
  })
  // The user may have selected another basemap before a layer of this one has loaded.
  const isReplaced = (layer: Layer) =>
    !!layer._basemapGalleryLayerType &&
    map.layers.some(
      (other) => other._basemapGalleryLayerType && !added.some((entry) => entry.layer === other),
    )
  return (layer, order) => {
    if (map.destroyed || isReplaced(layer)) return
    const below = added.filter(
      (other) => other.order <= order && other.layer.isGraphicsLayer === layer.isGraphicsLayer,
    )
    const ids = layer.isGraphicsLayer ? map.graphicsLayerIds : map.layerIds
    // The user may have moved or removed some of the layers below in the meantime.
    const topIndex = Math.max(-1, ...below.map((other) => ids.indexOf(other.layer.id)))
    added.push({ layer, order })
    map.addLayer(layer, topIndex + 1)
  }
}

function layersIn(layer: Layer): Layer[] {
  const file = layer as { getLayers?(): Layer[]; getFeatureLayers?(): Layer[] }
  return file.getLayers?.() ?? file.getFeatureLayers?.() ?? []
}

/** The initial view from the web map or its item, if the map knows its coordinate system. */
function getInitialView(
  item: ItemJSON,
  { initialState }: WebMapJSON,
  reference: SpatialReference,
): MapOptions {
  const target = initialState?.viewpoint?.targetGeometry
  if (target && 'xmin' in target && isLoaded(target.spatialReference ?? reference))
    return { extent: new Extent(target), fitExtent: true }
  const [southwest, northeast] = item.extent ?? []
  if (!southwest || !northeast || !isLoaded(reference)) return {}
  // Web Mercator ends before the poles.
  const clampLatitude = (value: number) => Math.min(85, Math.max(-85, value))
  const extent = new Extent(
    southwest[0],
    clampLatitude(southwest[1]),
    northeast[0],
    clampLatitude(northeast[1]),
    4326,
  )
  return extent.getWidth() || extent.getHeight()
    ? { extent, fitExtent: true }
    : { center: extent.getCenter() }
}
