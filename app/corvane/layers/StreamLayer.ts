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
  /** Services know areas by their extents. */
  geometry: Extent | null
}

interface StreamLayerEvents extends GraphicsLayerEvents {
  connect: object
  disconnect: { willReconnect: boolean }
  message: { graphics: Graphic[] }
  /** The service has taken a filter, or says why it goes on with the one before. */
  'filter-change': { filter: StreamFilter; error?: Error }
}

export interface StreamLayerOptions extends GraphicsLayerOptions {
  resourceInfo?: StreamServiceJSON | null
  definitionExpression?: string | null
  geometryDefinition?: Geometry | null
  /** How many observations of one thing are shown; 1 is only where it is now. */
  maximumTrackPoints?: number
  /** What a web map says of the layer. */
  layerDefinition?: Pick<LayerDefinitionJSON, 'definitionExpression' | 'drawingInfo'> | null
}

/** Of a stream that doesn't tell what belongs together, so many observations stay. */
const mostWithoutTrack = 1000
/** Milliseconds over which observations are gathered before they are drawn. */
const pause = 50
/** A page in the background is seldom woken: so many observations don't wait for that. */
const mostWaiting = 1000
/** Milliseconds, a day: what hasn't been heard of since isn't out there any more, and a wall screen runs for weeks. */
const longAgo = 86_400_000

/** What a stream service tells, live: each thing where it was seen last, with some of its way if wished. */
export default class StreamLayer extends DescribedLayer<StreamLayerEvents> {
  override readonly declaredClass: string = 'corvane.layers.StreamLayer'
  override readonly kind = 'stream'
  /** How many observations of one thing are shown; 0 while nobody has said so, which is as good as 1. */
  maximumTrackPoints: number
  /** What the map says of it, whatever was set since. */
  readonly givenTrackPoints: number
  /** Whether the service is being listened to. */
  connected = false

  onConnect = this.hook('connect')
  onDisconnect = this.hook<[willReconnect: boolean]>('disconnect', 'willReconnect')
  onMessage = this.hook<[graphics: Graphic[]]>('message', 'graphics')
  onFilterChange = this.hook<[filter: StreamFilter, error?: Error]>('filter-change', 'filter', 'error')

  #connection = new Connection()
  #filter: StreamFilter
  /** The one by which the service picks what it tells; none while it hasn't said so. */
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

  // Listening

  connect(callback?: () => void): void {
    if (callback) {
      if (this.connected) callback()
      else this.once('connect', callback)
    }
    this.#connection.open()
  }

  /** Stops listening; what was seen stays until `clear`. */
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

  /** Of each thing the latest observation. */
  getLatestObservations(): Graphic[] {
    return this.timeInfo?.trackIdField ? this.#tracks.latest : [...this.graphics]
  }

  /** What is seen now is shown at any time. */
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
    // What is still told by an earlier filter isn't wanted any more.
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

  /** A service doesn't say when something has left what its filter lets through, or has gone for good. */
  #dropSilent(): void {
    const { where, geometry } = this.#filter
    if (!this.connected || !this.timeInfo?.trackIdField) return
    this.removeAll(this.#tracks.cutSilent(Date.now(), where || geometry ? 0 : longAgo))
  }

  // Which of them are wanted

  getDefinitionExpression(): string | null {
    return this.#filter.where
  }

  /** Has the service tell only what meets a condition; null takes all again. "filter-change" says when it does. */
  setDefinitionExpression(where: string | null): void {
    this.#changeFilter({ where: where || null })
  }

  getGeometryDefinition(): Extent | null {
    return this.#filter.geometry
  }

  /** The same for what lies in the extent of a geometry. */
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

  /** A map's own filter that was refused may be taken later. */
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
        // A map's own filter that can't be used mustn't let everything through.
        if (this.#holding) this.#filter = this.#holding
        else this._drew(error)
        this.onFilterChange(this.getFilter(), error)
      },
    )
  }
}
