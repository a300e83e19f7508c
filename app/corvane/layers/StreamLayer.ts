import type Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import Graphic, { type GraphicJSON } from '../graphic'
import type CorvaneMap from '../map'
import readDescription from '../readDescription'
import { fromJson as rendererFromJson } from '../renderers/jsonUtils'
import DescribedLayer from './features/DescribedLayer'
import type { LayerDefinitionJSON } from './features/description'
import type { GraphicsLayerEvents, GraphicsLayerOptions } from './GraphicsLayer'
import Connection from './stream/Connection'
import Tracks from './stream/Tracks'
import withLayerFieldNames from './withLayerFieldNames'

/** A stream service's description of itself. */
export interface StreamServiceJSON extends LayerDefinitionJSON {
  streamUrls?: { transport: string; urls: string[]; token?: string }[]
}

export interface StreamFilter {
  where: string | null
  /** Services only support extents. */
  geometry: Extent | null
}

interface StreamLayerEvents extends GraphicsLayerEvents {
  connect: object
  disconnect: { willReconnect: boolean }
  message: { graphics: Graphic[] }
  /** The service has applied a filter, or `error` says why it keeps the previous one. */
  'filter-change': { filter: StreamFilter; error?: Error }
}

export interface StreamLayerOptions extends GraphicsLayerOptions {
  resourceInfo?: StreamServiceJSON | null
  definitionExpression?: string | null
  geometryDefinition?: Geometry | null
  /** How many observations of each object are shown; 1 is only its latest position. */
  maximumTrackPoints?: number
  /** The web map's settings for the layer. */
  layerDefinition?: Pick<LayerDefinitionJSON, 'definitionExpression' | 'drawingInfo'> | null
}

/** The most observations shown if the stream doesn't say which ones belong to the same object. */
const maxWithoutTrack = 1000
/** Milliseconds during which observations are collected before they are drawn. */
const batchDelay = 50
/** Draw at once when this many observations are waiting: browsers delay timers of pages in the background. */
const maxBatchSize = 1000
/**
 * One day in milliseconds. Objects without updates for that long are removed, because a wall screen can run for weeks.
 */
const staleTimeout = 86_400_000

/** Live data from a stream service: each object at its latest position, and on request some earlier ones. */
export default class StreamLayer extends DescribedLayer<StreamLayerEvents> {
  override readonly declaredClass: string = 'corvane.layers.StreamLayer'
  override readonly kind = 'stream'
  /** How many observations of each object are shown. 0 means that it isn't set, and works like 1. */
  maximumTrackPoints: number
  /** `maximumTrackPoints` as specified by the map, whatever was set since. */
  readonly originalTrackPoints: number
  connected = false

  onConnect = this.hook('connect')
  onDisconnect = this.hook<[willReconnect: boolean]>('disconnect', 'willReconnect')
  onMessage = this.hook<[graphics: Graphic[]]>('message', 'graphics')
  onFilterChange = this.hook<[filter: StreamFilter, error?: Error]>('filter-change', 'filter', 'error')

  #connection = new Connection()
  #filter: StreamFilter
  /** The filter that the service has applied; null until it confirms one. */
  #appliedFilter: StreamFilter | null = null
  #lastId = 0
  #incoming: Graphic[] = []
  #batchTimer = 0
  #tracks = new Tracks()

  constructor(url: string, options: StreamLayerOptions = {}) {
    super(options, url)
    const { layerDefinition } = options
    this.maximumTrackPoints = this.originalTrackPoints = options.maximumTrackPoints || 0
    this.renderer = rendererFromJson(layerDefinition?.drawingInfo?.renderer)
    this.#filter = {
      where: options.definitionExpression || layerDefinition?.definitionExpression || null,
      geometry: options.geometryDefinition?.getExtent() ?? null,
    }
    this.#connection.on('open', () => this.#handleOpen())
    this.#connection.on('lost', () => this.#handleLoss())
    this.#connection.on('observation', (json) => this.#addObservation(json))
    void this.load<StreamServiceJSON>(options.resourceInfo ?? readDescription(url), (json) => {
      const settings = withLayerFieldNames(layerDefinition, json.fields)
      if (settings !== layerDefinition) this.renderer = rendererFromJson(settings?.drawingInfo?.renderer)
      this.applyDefinition(json)
      const endpoints = (json.streamUrls ?? []).filter(({ transport }) => transport === 'ws')
      this.#connection.urls = endpoints.flatMap(({ urls }) => urls)
      if (!endpoints.length) throw new Error(`There is no stream service at ${url}.`)
    })
  }

  /** The earlier name of `originalTrackPoints`, which copies of our widgets may still use. */
  get givenTrackPoints(): number {
    return this.originalTrackPoints
  }

  // Connection

  connect(callback?: () => void): void {
    if (callback) {
      if (this.connected) callback()
      else this.once('connect', callback)
    }
    this.#connection.open()
  }

  /** Closes the connection. Observations stay until `clear`. */
  disconnect(callback?: () => void): void {
    const { connected } = this
    this.#connection.close()
    this.#drawBatch()
    this.connected = false
    this._setDrawingResult()
    callback?.()
    if (connected) this.onDisconnect(false)
  }

  #handleOpen(): void {
    this.connected = true
    this._setDrawingResult()
    this.#appliedFilter = null
    if (this.#filter.where || this.#filter.geometry) this.#sendFilter()
    else this.#appliedFilter = this.#filter
    this.onConnect()
  }

  #handleLoss(): void {
    const { connected } = this
    this.connected = false
    this._setDrawingResult(new Error('The connection to the live data was lost.'))
    if (connected) this.onDisconnect(true)
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    const timer = setInterval(() => this.#removeStale(), 1000)
    this.addMapHandle({ remove: () => clearInterval(timer) })
    this.connect()
  }

  override _unsetMap(map: CorvaneMap): void {
    this.disconnect()
    super._unsetMap(map)
  }

  // Observations

  /** The latest observation of each object. */
  getLatestObservations(): Graphic[] {
    return this.timeInfo?.trackIdField ? this.#tracks.latest : [...this.graphics]
  }

  /** Live data is shown whatever the map's time is. */
  override get _time(): null {
    return null
  }

  override get _localFeatures(): Graphic[] {
    return this.getLatestObservations()
  }

  setMaximumTrackPoints(count: number): void {
    this.maximumTrackPoints = Math.max(1, Math.trunc(count) || 1)
    this.removeAll(this.#tracks.trim(this.#maxObservations))
  }

  override clear(): void {
    this.#tracks.clear()
    this.#incoming = []
    super.clear()
  }

  get #maxObservations(): number {
    return this.timeInfo?.trackIdField ? this.maximumTrackPoints || 1 : maxWithoutTrack
  }

  #addObservation(json: GraphicJSON): void {
    // Ignore observations that still come from an earlier filter.
    if (this.#appliedFilter !== this.#filter) return
    const graphic = new Graphic(json)
    if (json.geometry && !json.geometry.spatialReference && this.spatialReference)
      graphic.geometry?.setSpatialReference(this.spatialReference)
    graphic.attributes[this.objectIdField] ??= ++this.#lastId
    this.#incoming.push(graphic)
    if (this.#incoming.length >= maxBatchSize) this.#drawBatch()
    else this.#batchTimer ||= window.setTimeout(() => this.#drawBatch(), batchDelay)
  }

  #drawBatch(): void {
    clearTimeout(this.#batchTimer)
    this.#batchTimer = 0
    const batch = this.#incoming.splice(0)
    if (!batch.length) return
    const field = this.timeInfo?.trackIdField
    const now = Date.now()
    const changedKeys = new Set<unknown>()
    for (const graphic of batch) {
      const key = field ? graphic.attributes[field] : null
      changedKeys.add(key)
      this.#tracks.add(key, graphic, now)
    }
    const removed = new Set(this.#tracks.trim(this.#maxObservations, changedKeys))
    const added = batch.filter((graphic) => !removed.has(graphic))
    for (const graphic of added) this.add(graphic)
    this.removeAll(removed)
    this.onMessage(added)
  }

  /**
   * Removes objects without recent updates: a service doesn't report that an object no longer matches the filter, or is
   * gone.
   */
  #removeStale(): void {
    const { where, geometry } = this.#filter
    if (!this.connected || !this.timeInfo?.trackIdField) return
    this.removeAll(this.#tracks.removeStale(Date.now(), where || geometry ? 0 : staleTimeout))
  }

  // Filters

  getDefinitionExpression(): string | null {
    return this.#filter.where
  }

  /**
   * Makes the service send only observations that meet a condition; null removes the condition. "filter-change" fires
   * once it applies.
   */
  setDefinitionExpression(where: string | null): void {
    this.#changeFilter({ where: where || null })
  }

  getGeometryDefinition(): Extent | null {
    return this.#filter.geometry
  }

  /** Like `setDefinitionExpression`, but limits observations to the extent of a geometry. */
  setGeometryDefinition(geometry: Geometry | null): void {
    this.#changeFilter({ geometry: geometry?.getExtent() ?? null })
  }

  getFilter(): StreamFilter {
    return { ...this.#filter }
  }

  #changeFilter(change: Partial<StreamFilter>): void {
    this.#filter = { ...this.#filter, ...change }
    if (this.connected) this.#sendFilter()
  }

  /** The service may accept the map's filter later, even if it has rejected it. */
  protected override requestRedraw(): void {
    if (this.connected && !this.#appliedFilter) this.#sendFilter()
  }

  #sendFilter(): void {
    const filter = this.#filter
    const { where, geometry } = filter
    this.#connection.sendFilter({ where, geometry: geometry?.toJson() ?? null }).then(
      () => {
        this.#appliedFilter = filter
        this._setDrawingResult()
        if (filter === this.#filter) this.onFilterChange(this.getFilter())
      },
      (error: Error) => {
        if (filter !== this.#filter || !this.connected) return
        // If the map's own filter is rejected, show nothing instead of everything.
        if (this.#appliedFilter) this.#filter = this.#appliedFilter
        else this._setDrawingResult(error)
        this.onFilterChange(this.getFilter(), error)
      },
    )
  }
}
