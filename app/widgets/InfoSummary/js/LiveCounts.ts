import { countShownFeatures, getFilterKey } from 'corvane/layers/features/shownFeatures'
import type StreamLayer from 'corvane/layers/StreamLayer'
import type CorvaneMap from 'corvane/map'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import repeat from 'toolkit/repeat'
import type InfoSummaryConfig from '../InfoSummaryConfig'
import type { Entry } from './Entry'
import type FailureNote from './FailureNote'
import refreshCollection from './refreshCollection'

/** Milliseconds during which a layer's changes are collected before it is updated. */
const updateDelay = 1000

/** Keeps the panel's counts and clusters up to date. `remove` also cancels all requests. */
export default class LiveCounts implements Handle {
  #handles: Handle
  #controller = new AbortController()
  #countControllers = new Map<Entry, AbortController>()

  constructor(
    private map: CorvaneMap,
    private entries: Entry[],
    private config: InfoSummaryConfig,
    private note: FailureNote,
  ) {
    this.#handles = handles(
      map.on('extent-change', () => this._mapExtentChange()),
      map.on('time-extent-change', () => this._mapExtentChange()),
      ...entries.map((entry) => this.watchLayer(entry)),
      this.enableRefresh(),
    )
    this._mapExtentChange()
  }

  remove(): void {
    this.#handles.remove()
    this.#controller.abort()
    for (const controller of this.#countControllers.values()) controller.abort()
    for (const { cluster } of this.entries) cluster?.cancelPendingRequests()
  }

  _mapExtentChange(): void {
    for (const entry of this.entries) {
      const { cluster } = entry
      cluster?.handleMapExtentChange()
      void this.countFeatures(entry)
      if (cluster && !cluster.isReady) void this.reload(entry)
    }
  }

  /** Reloads the features of the clusters, and updates the count. */
  private async reload(entry: Entry): Promise<void> {
    const { cluster } = entry
    const { signal } = this.#controller
    if (cluster) await this.note.attempt(cluster, [entry], () => cluster.loadData(), signal)
    if (!signal.aborted) await this.countFeatures(entry)
  }

  /** Updates an entry's count, and cancels its previous update. */
  private countFeatures(entry: Entry): Promise<void> {
    const { source, cluster, item } = entry
    this.#countControllers.get(entry)?.abort()
    const controller = new AbortController()
    this.#countControllers.set(entry, controller)
    item.showPending()
    const count = async () => {
      const { extent: geometry } = this.map
      const total =
        cluster?.count() ?? (await countShownFeatures(source.queryTarget, { geometry }, controller.signal))
      if (!controller.signal.aborted) item.showCount(total, cluster?.isComplete)
    }
    return this.note.attempt(item, [entry], count, controller.signal)
  }

  /** Updates an entry when its layer's features or filter change. */
  private watchLayer(entry: Entry): Handle {
    const { source } = entry
    const layer = source.layer as { on(type: string, listener: () => void): Handle }
    let filterKey = getFilterKey(source.queryTarget)
    let timer = 0
    const reloadSoon = () => {
      timer ||= window.setTimeout(() => {
        timer = 0
        void this.reload(entry)
      }, updateDelay)
    }
    const checkFilter = () => {
      if (filterKey !== getFilterKey(source.queryTarget)) reloadSoon()
      filterKey = getFilterKey(source.queryTarget)
    }
    // A layer that is replaced by clusters never fires "update-end", so listen for other changes, too.
    const changeEvents = ['update-end', 'definition-change', 'drawing-change']
    // New features of a stream layer, and features that it has removed.
    const streamEvents = source.type === 'StreamLayer' ? ['message', 'graphic-remove', 'graphics-clear'] : []
    return handles(
      ...changeEvents.map((type) => layer.on(type, checkFilter)),
      ...['edits-complete', 'refresh', ...streamEvents].map((type) => layer.on(type, reloadSoon)),
      ...(source.type === 'StreamLayer' ? [this.watchConnection(entry, source.layer)] : []),
      { remove: () => clearTimeout(timer) },
    )
  }

  /** If a stream layer loses its connection, lists it as outdated, because its last features look current. */
  private watchConnection(entry: Entry, layer: StreamLayer): Handle {
    const update = () => this.note.setOutdated(layer, layer.drawingError ? [entry] : [])
    update()
    return layer.on('drawing-error-change', update)
  }

  /** Refreshes everything at the configured interval, if this is turned on. */
  enableRefresh(): Handle {
    const minutes = Number(this.config.refreshInterval)
    if (!this.config.refreshEnabled || !(minutes > 0)) return handles()
    this.refreshCollections()
    return repeat(minutes * 60_000, () => this.refreshLayers())
  }

  refreshLayers(): void {
    const unclustered = this.entries.filter(({ source, cluster }) => 'url' in source && !cluster)
    for (const layer of new Set(unclustered.map(({ source }) => source.layer))) layer.refresh()
    for (const { source } of this.entries)
      if (source.type === 'StreamLayer' && source.layer.drawingError) source.layer.connect()
    for (const entry of this.entries) void this.reload(entry)
    this.refreshCollections()
  }

  /** Requests each item once, even if the panel lists several of its layers. */
  private refreshCollections(): void {
    const items = new Map<string, Entry[]>()
    for (const entry of this.entries) {
      const { source, record } = entry
      const itemId = source.type === 'Feature Collection' && record.refresh ? source.part.itemId : undefined
      if (itemId) items.set(itemId, [...(items.get(itemId) ?? []), entry])
    }
    const { signal } = this.#controller
    for (const [itemId, entries] of items) {
      const sources = entries.map(({ source }) => source)
      const refresh = async () => {
        await refreshCollection(itemId, sources)
        if (!signal.aborted) for (const entry of entries) void this.reload(entry)
      }
      void this.note.attempt(itemId, entries, refresh, signal)
    }
  }
}
