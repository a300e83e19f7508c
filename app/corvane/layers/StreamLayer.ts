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
const mostWithoutTrack = 1000
/** Milliseconds during which observations are collected before they are drawn. */
const pause = 50
/** Draw at once when this many observations are waiting: browsers delay timers of pages in the background. */
const mostWaiting = 1000
/** One day in milliseconds. Objects without news for that long are removed, because a wall screen can run for weeks. */
const longAgo = 86_400_000

/** Live data from a stream service: each object at its latest position, and on request some earlier ones. */
export default class StreamLayer extends DescribedLayer<StreamLayerEvents> {
  override readonly declaredClass: string = 'corvane.layers.StreamLayer'
  override readonly kind = 'stream'
  /** How many observations of each object are shown. 0 means that it isn't set, and works like 1. */
  maximumTrackPoints: number
  /** `maximumTrackPoints` as specified by the map, whatever was set since. */
  readonly givenTrackPoints: number
  connected = false

  onConnect = this.hook('connect')
  onDisconnect = this.hook<[willReconnect: boolean]>('disconnect', 'willReconnect')
  onMessage = this.hook<[graphics: Graphic[]]>('message', 'graphics')
  onFilterChange = this.hook<[filter: StreamFilter, error?: Error]>('filter-change', 'filter', 'error')

  #connection = new Connection()
  #filter: StreamFilter
  /** The filter that the service has applied; null until it confirms one. */
  #holding: StreamFilter | null = null
  #count = 0
  #incoming: Graphic[] = []
  #gathering = 0
  #tracks = new Tracks()

  constructor(url: string, options: StreamLayerOptions = {}) {
    super(options, url)
    const { layerDefinition } = options
    this.maximumTrackPoints = this.givenTrackPoints = options.maximumTrackPoints || 0
    this.renderer = rendererFromJson(layerDefinition?.drawingInfo?.renderer)
    this.#filter = {
      where: options.definitionExpression || layerDefinition?.definitionExpression || null,
      geometry: options.geometryDefinition?.getExtent() ?? null,
    }
    this.#connection.on('open', () => this.#opened())
    this.#connection.on('lost', () => this.#lost())
    this.#connection.on('observation', (json) => this.#heard(json))
    void this.load<StreamServiceJSON>(options.resourceInfo ?? readDescription(url), (json) => {
      const own = withLayerFieldNames(layerDefinition, json.fields)
      if (own !== layerDefinition) this.renderer = rendererFromJson(own?.drawingInfo?.renderer)
      this.takeDefinition(json)
      const sockets = (json.streamUrls ?? []).filter(({ transport }) => transport === 'ws')
      this.#connection.addresses = sockets.flatMap(({ urls }) => urls)
      if (!sockets.length) throw new Error(`There is no stream service at ${url}.`)
    })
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
    this.#take()
    this.connected = false
    this._drew()
    callback?.()
    if (connected) this.onDisconnect(false)
  }

  #opened(): void {
    this.connected = true
    this._drew()
    this.#holding = null
    if (this.#filter.where || this.#filter.geometry) this.#askForFilter()
    else this.#holding = this.#filter
    this.onConnect()
  }

  #lost(): void {
    const { connected } = this
    this.connected = false
    this._drew(new Error('The connection to the live data was lost.'))
    if (connected) this.onDisconnect(true)
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    const timer = setInterval(() => this.#dropSilent(), 1000)
    this.follow({ remove: () => clearInterval(timer) })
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

  override get _held(): Graphic[] {
    return this.getLatestObservations()
  }

  setMaximumTrackPoints(count: number): void {
    this.maximumTrackPoints = Math.max(1, Math.trunc(count) || 1)
    this.removeAll(this.#tracks.cut(this.#most))
  }

  override clear(): void {
    this.#tracks.clear()
    this.#incoming = []
    super.clear()
  }

  get #most(): number {
    return this.timeInfo?.trackIdField ? this.maximumTrackPoints || 1 : mostWithoutTrack
  }

  #heard(json: GraphicJSON): void {
    // Ignore observations that still come from an earlier filter.
    if (this.#holding !== this.#filter) return
    const graphic = new Graphic(json)
    if (json.geometry && !json.geometry.spatialReference && this.spatialReference)
      graphic.geometry?.setSpatialReference(this.spatialReference)
    graphic.attributes[this.objectIdField] ??= ++this.#count
    this.#incoming.push(graphic)
    if (this.#incoming.length >= mostWaiting) this.#take()
    else this.#gathering ||= window.setTimeout(() => this.#take(), pause)
  }

  #take(): void {
    clearTimeout(this.#gathering)
    this.#gathering = 0
    const batch = this.#incoming.splice(0)
    if (!batch.length) return
    const field = this.timeInfo?.trackIdField
    const now = Date.now()
    const changed = new Set<unknown>()
    for (const graphic of batch) {
      const key = field ? graphic.attributes[field] : null
      changed.add(key)
      this.#tracks.add(key, graphic, now)
    }
    const old = new Set(this.#tracks.cut(this.#most, changed))
    const news = batch.filter((graphic) => !old.has(graphic))
    for (const graphic of news) this.add(graphic)
    this.removeAll(old)
    this.onMessage(news)
  }

  /** Removes objects without news: a service doesn't report that an object no longer matches the filter, or is gone. */
  #dropSilent(): void {
    const { where, geometry } = this.#filter
    if (!this.connected || !this.timeInfo?.trackIdField) return
    this.removeAll(this.#tracks.cutSilent(Date.now(), where || geometry ? 0 : longAgo))
  }

  // Filters

  getDefinitionExpression(): string | null {
    return this.#filter.where
  }

  /** Has the service send only what meets a condition; null removes it. "filter-change" fires once it applies. */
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
    if (this.connected) this.#askForFilter()
  }

  /** The service may accept the map's filter later, even if it has rejected it. */
  protected override drawAgain(): void {
    if (this.connected && !this.#holding) this.#askForFilter()
  }

  #askForFilter(): void {
    const filter = this.#filter
    const { where, geometry } = filter
    this.#connection.ask({ where, geometry: geometry?.toJson() ?? null }).then(
      () => {
        this.#holding = filter
        this._drew()
        if (filter === this.#filter) this.onFilterChange(this.getFilter())
      },
      (error: Error) => {
        if (filter !== this.#filter || !this.connected) return
        // If the map's own filter is rejected, show nothing instead of everything.
        if (this.#holding) this.#filter = this.#holding
        else this._drew(error)
        this.onFilterChange(this.getFilter(), error)
      },
    )
  }
}
