import type Graphic from '../../graphic'
import type CorvaneMap from '../../map'
import type PopupBase from '../../PopupBase'
import type { FoundFeatures } from '../../tasks/FeatureSet'
import Query from '../../tasks/query'
import type FeatureLayer from '../FeatureLayer'
import LoadCounter from '../LoadCounter'
import { cellsOf, findLargerCells } from './cells'
import type FeatureCache from './FeatureCache'
import nextTask from './nextTask'
import { readPagesAsJson } from './readPages'

/** The features that one query has found. */
interface QueryResult {
  ids: Set<string>
  controller: AbortController
  isLoaded: boolean
  /** Whether the service has more features than could be loaded. */
  isIncomplete: boolean
  /** Whether all its features are on the map. */
  isShown: boolean
}

interface CellQuery {
  key: string
  query: Partial<Query>
}

/** A layer loads no more features once the map shows this many. */
const maxFeatures = 250_000
/** With more features than this, those that leave the view stay: removing and adding them would block the page. */
const maxRetained = 10_000
/** How many features are processed before the page can do something else. */
const batchSize = 500
/** The most requests at the same time for one query. */
const concurrency = 4
/** Milliseconds to wait before loading, so that a map that keeps moving only loads features where it stops. */
const loadDelay = 50

/**
 * Keeps the features in view on the map. The world is queried in cells, and the results of each are cached. Responses
 * that are no longer needed are ignored.
 */
export default class ViewLoader {
  #results = new Map<string, QueryResult>()
  #neededKeys = new Set<string>()
  /** Whether the map still shows the results of another query. */
  #isStale = false
  /** Whether the map may show features that have been deleted from the service. */
  #hasReloaded = false
  #timer = 0
  #loadCounter: LoadCounter

  constructor(
    private layer: FeatureLayer,
    private cache: FeatureCache,
  ) {
    this.#loadCounter = new LoadCounter(
      () => layer.onUpdateStart(),
      (error) => {
        layer._setDrawingResult(error, !!error || this.#isComplete)
        layer.onUpdateEnd(error)
      },
    )
  }

  /** Loads the features that are missing in the view. */
  update(): void {
    clearTimeout(this.#timer)
    this.#timer = window.setTimeout(() => this.#update(), loadDelay)
  }

  /** Reloads everything, perhaps with another query. What is on the map stays until the responses have arrived. */
  reload(isNewQuery = false): void {
    this.stop()
    this.#results.clear()
    this.#isStale ||= isNewQuery
    this.#hasReloaded = true
    this.update()
  }

  /** Cancels all requests. */
  stop(): void {
    clearTimeout(this.#timer)
    for (const [key, result] of this.#results) if (!result.isLoaded) this.#cancel(key, result)
  }

  /** Adds a feature that was created or moved here to all results, because it may be in any of their cells. */
  adopt(graphic: Graphic): void {
    this.cache.set(graphic)
    for (const { ids } of this.#results.values()) ids.add(this.cache.idOf(graphic))
  }

  forget(id: unknown): void {
    this.cache.delete(id)
    for (const { ids } of this.#results.values()) ids.delete(String(id))
  }

  #cancel(key: string, result: QueryResult): void {
    result.controller.abort()
    this.#results.delete(key)
  }

  #update(): void {
    const { layer } = this
    const map = layer.getMap()
    if (!map || layer.suspended || !layer.isLoadedByView) return
    const queries = this.#getQueries(map)
    this.#neededKeys = new Set(queries.map(({ key }) => key))
    for (const [key, result] of this.#results)
      if (!result.isLoaded && !this.#neededKeys.has(key)) this.#cancel(key, result)
    for (const query of queries) {
      const result = this.#results.get(query.key)
      if (!result) void this.#load(query)
      else if (result.isLoaded && !result.isShown) {
        this.#addGraphics([...result.ids].flatMap((id) => this.cache.get(id) ?? []))
        result.isShown = true
      }
    }
    this.#finishUpdate()
  }

  #getQueries(map: CorvaneMap): CellQuery[] {
    const { layer } = this
    if (layer.isLoadedAtOnce) return [{ key: 'all', query: {} }]
    const queries = new Map<string, CellQuery>()
    // Query areas outside the layer's extent, too: many descriptions are older than the data.
    for (const { key, extent: geometry, detail } of cellsOf(map.extent, map.getResolution())) {
      // Shapes that aren't simplified are the same at every scale, so a larger cell that was already read will do.
      const largerCells = layer.isSimplified ? [] : [...findLargerCells(key)]
      const loadedCell = largerCells.find((larger) => {
        const result = this.#results.get(larger)
        return result?.isLoaded && !result.isIncomplete
      })
      const query = { geometry, ...(layer.isSimplified && { maxAllowableOffset: detail }) }
      queries.set(loadedCell ?? key, { key: loadedCell ?? key, query })
    }
    return [...queries.values()]
  }

  async #load({ key, query }: CellQuery): Promise<void> {
    const { layer } = this
    const result: QueryResult = {
      ids: new Set(),
      controller: new AbortController(),
      isLoaded: false,
      isIncomplete: false,
      isShown: true,
    }
    const { signal } = result.controller
    this.#results.set(key, result)
    this.#loadCounter.begin()
    let failure: Error | undefined
    try {
      const pages = readPagesAsJson(layer.url!, layer._viewQuery(new Query(query)), { signal, concurrency })
      for await (const page of pages) {
        await this.#addPage(page, result)
        // The map can't show more features than this.
        if (layer.graphics.length >= maxFeatures) break
      }
      result.isIncomplete = !pages.isComplete
      result.isLoaded = true
    } catch (error) {
      if (!signal.aborted) {
        failure = error as Error
        this.#results.delete(key)
        layer.onError(failure)
      }
    }
    if (!signal.aborted) this.#finishUpdate(failure)
    this.#loadCounter.end(failure)
  }

  async #addPage(page: FoundFeatures, result: QueryResult): Promise<void> {
    const { features } = page
    for (let start = 0; start < features.length; start += batchSize) {
      await nextTask()
      result.controller.signal.throwIfAborted()
      const batch = { ...page, features: features.slice(start, start + batchSize) }
      const graphics = this.cache.update(batch, (graphic) => this.layer.isSelected(graphic))
      for (const graphic of graphics) result.ids.add(this.cache.idOf(graphic))
      this.#addGraphics(graphics)
    }
    if (this.layer.graphics.length >= maxFeatures) this.#removeUnneeded()
  }

  #addGraphics(graphics: Graphic[]): void {
    for (const graphic of graphics) this.layer.add(graphic)
  }

  /** Once all responses have arrived, removes features from the map that are in none of them. */
  #finishUpdate(failure?: Error): void {
    const results = [...this.#neededKeys].map((key) => this.#results.get(key))
    if (results.some((result) => result && !result.isLoaded)) return
    // If a response is missing, keep the features that are there, unless they are the results of another query.
    const hasFailed = failure || results.includes(undefined)
    if (!hasFailed) this.layer._setDrawingResult(undefined, this.#isComplete)
    else if (!this.#isStale) return
    if (this.#hasReloaded || this.layer.graphics.length <= maxRetained) this.#removeUnneeded()
    this.#isStale = this.#hasReloaded = false
    this.#trimCache()
  }

  /** Whether all features in the view could be loaded. */
  get #isComplete(): boolean {
    return ![...this.#neededKeys].some((key) => this.#results.get(key)?.isIncomplete)
  }

  /** Removes features from the map that the view doesn't need. */
  #removeUnneeded(): void {
    const { layer, cache } = this
    const neededResults: QueryResult[] = []
    for (const [key, result] of this.#results) {
      if (this.#neededKeys.has(key)) neededResults.push(result)
      else result.isShown = false
    }
    // A pop-up may still page through features that have left the view.
    const popup = layer.getMap()?.infoWindow as Partial<PopupBase> | undefined
    const popupFeatures = new Set(this.#isStale ? [] : popup?.features)
    const unneeded = layer.graphics.filter((graphic) => {
      const id = cache.idOf(graphic)
      if (cache.get(id) !== graphic || layer.isSelected(graphic)) return false
      return !popupFeatures.has(graphic) && !neededResults.some(({ ids }) => ids.has(id))
    })
    layer.removeAll(unneeded)
  }

  /** If there are too many features, forgets those that aren't on the map, unless they have their own symbol. */
  #trimCache(): void {
    if (this.cache.size <= 2 * maxFeatures) return
    for (const key of this.#results.keys()) if (!this.#neededKeys.has(key)) this.#results.delete(key)
    this.cache.retain((_, graphic) => !!graphic.getLayer() || !!graphic.symbol)
  }
}
