import type Geometry from '../geometry/Geometry'
import Graphic, { type GraphicJSON } from '../graphic'
import addressWithToken from '../io/addressWithToken'
import type CorvaneMap from '../map'
import { fromJson as rendererFromJson } from '../renderers/jsonUtils'
import request from '../request'
import DescribedLayer from './features/DescribedLayer'
import type { LayerDefinitionJSON } from './features/description'
import findInPage from './features/findInPage'
import readWhere from './features/where'
import type { GraphicsLayerEvents, GraphicsLayerOptions } from './GraphicsLayer'

/** A stream service's description of itself. */
export interface StreamServiceJSON extends LayerDefinitionJSON {
  streamUrls?: { transport: string; urls: string[]; token?: string }[]
}

export interface StreamFilter {
  where: string | null
  geometry: Geometry | null
}

interface StreamLayerEvents extends GraphicsLayerEvents {
  connect: object
  disconnect: { willReconnect: boolean }
  message: { graphics: Graphic[] }
  'filter-change': { filter: StreamFilter }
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
/** Milliseconds until the first attempt to reach a lost service again, and the longest wait between two. */
const [firstWait, longestWait] = [1000, 30_000]

/** What a stream service tells, live: each thing where it was seen last, with some of its way if wished. */
export default class StreamLayer extends DescribedLayer<StreamLayerEvents> {
  override readonly declaredClass: string = 'corvane.layers.StreamLayer'
  maximumTrackPoints: number
  /** Whether the service is being listened to. */
  connected = false

  onConnect = this.hook('connect')
  onDisconnect = this.hook<[willReconnect: boolean]>('disconnect', 'willReconnect')
  onMessage = this.hook<[graphics: Graphic[]]>('message', 'graphics')
  onFilterChange = this.hook<[filter: StreamFilter]>('filter-change', 'filter')

  #filter: StreamFilter
  #addresses: string[] = []
  #socket: WebSocket | null = null
  #attempts = 0
  #retry = 0
  #count = 0
  #incoming: Graphic[] = []
  #gathering = 0
  /** Batches are taken one after the other, also while a filter is being read. */
  #taken: Promise<void> = Promise.resolve()
  /** What has been seen of each thing, the latest last. */
  #tracks = new Map<unknown, Graphic[]>()

  constructor(url: string, options: StreamLayerOptions = {}) {
    super(options, url)
    const { layerDefinition } = options
    this.maximumTrackPoints = options.maximumTrackPoints ?? 1
    this.renderer = rendererFromJson(layerDefinition?.drawingInfo?.renderer)
    this.#filter = {
      where: options.definitionExpression || layerDefinition?.definitionExpression || null,
      geometry: options.geometryDefinition ?? null,
    }
    void this.load<StreamServiceJSON>(options.resourceInfo ?? readDescription(url), (json) => {
      this.takeDefinition(json)
      const sockets = (json.streamUrls ?? []).filter(({ transport }) => transport === 'ws')
      this.#addresses = sockets.flatMap(({ urls }) => urls)
      if (!this.#addresses.length) throw new Error(`There is no stream service at ${url}.`)
    })
  }

  // Listening

  connect(callback?: () => void): void {
    if (callback) {
      if (this.connected) callback()
      else this.once('connect', callback)
    }
    clearTimeout(this.#retry)
    if (this.#socket || !this.#addresses.length) return
    const address = this.#addresses[this.#attempts % this.#addresses.length]!
    const socket = new WebSocket(addressWithToken(`${address.replace(/\/+$/, '')}/subscribe`))
    this.#socket = socket
    socket.addEventListener('open', () => {
      if (this.#socket !== socket) return
      this.#attempts = 0
      this.connected = true
      this.onConnect()
    })
    socket.addEventListener('message', ({ data }) => this.#socket === socket && this.#heard(String(data)))
    socket.addEventListener('close', () => this.#socket === socket && this.#lost())
  }

  /** Stops listening; what was seen stays until `clear`. */
  disconnect(callback?: () => void): void {
    clearTimeout(this.#retry)
    const socket = this.#socket
    this.#socket = null
    this.connected = false
    socket?.close()
    callback?.()
    if (socket) this.onDisconnect(false)
  }

  #lost(): void {
    this.#socket = null
    this.connected = false
    const wait = Math.min(longestWait, firstWait * 2 ** this.#attempts++)
    this.#retry = window.setTimeout(() => this.connect(), wait)
    this.onDisconnect(true)
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    this.connect()
  }

  override _unsetMap(map: CorvaneMap): void {
    this.disconnect()
    super._unsetMap(map)
  }

  // Observations

  /** Of each thing the latest observation. */
  getLatestObservations(): Graphic[] {
    if (!this.timeInfo?.trackIdField) return [...this.graphics]
    return [...this.#tracks.values()].map((track) => track.at(-1)!)
  }

  setMaximumTrackPoints(count: number): void {
    this.maximumTrackPoints = Math.max(1, Math.trunc(count) || 1)
    this.#trim(this.#tracks.keys())
  }

  override clear(): void {
    this.#tracks.clear()
    this.#incoming = []
    super.clear()
  }

  #heard(text: string): void {
    let json: GraphicJSON
    try {
      json = JSON.parse(text) as GraphicJSON
    } catch {
      console.warn(`The stream "${this.id}" sent something that can't be read.`)
      return
    }
    // Services also answer with notes on the subscription.
    if (!json?.attributes) return
    const graphic = new Graphic(json)
    if (json.geometry && !json.geometry.spatialReference && this.spatialReference)
      graphic.geometry?.setSpatialReference(this.spatialReference)
    graphic.attributes[this.objectIdField] ??= ++this.#count
    this.#incoming.push(graphic)
    this.#gathering ||= window.setTimeout(() => {
      this.#gathering = 0
      const batch = this.#incoming.splice(0)
      this.#taken = this.#taken.then(() => this.#take(batch)).catch((error) => this.onError(error as Error))
    }, pause)
  }

  async #take(batch: Graphic[]): Promise<void> {
    const { where, geometry } = this.#filter
    const found = where || geometry ? await findInPage(batch, { where, geometry }, this) : batch
    const field = this.timeInfo?.trackIdField
    const changed = new Set<unknown>()
    for (const graphic of found) {
      const key = field ? graphic.attributes[field] : null
      changed.add(key)
      const track = this.#tracks.get(key)
      if (track) track.push(graphic)
      else this.#tracks.set(key, [graphic])
      this.add(graphic)
    }
    this.#trim(changed)
    if (found.length) this.onMessage(found)
  }

  #trim(keys: Iterable<unknown>): void {
    const most = this.timeInfo?.trackIdField ? this.maximumTrackPoints : mostWithoutTrack
    const old = [...keys].flatMap((key) => {
      const track = this.#tracks.get(key)!
      return track.splice(0, Math.max(0, track.length - most))
    })
    this.removeAll(old)
  }

  // Which of them are taken

  getDefinitionExpression(): string | null {
    return this.#filter.where
  }

  /** From now on only observations that meet a condition are taken; null takes all again. */
  setDefinitionExpression(where: string | null): void {
    // What can't be read is told to the caller, not to every observation.
    if (where) readWhere(where)
    this.#changeFilter({ where: where || null })
  }

  getGeometryDefinition(): Geometry | null {
    return this.#filter.geometry
  }

  /** From now on only observations within a geometry are taken. */
  setGeometryDefinition(geometry: Geometry | null): void {
    this.#changeFilter({ geometry })
  }

  getFilter(): StreamFilter {
    return { ...this.#filter }
  }

  #changeFilter(change: Partial<StreamFilter>): void {
    this.#filter = { ...this.#filter, ...change }
    this.onFilterChange(this.getFilter())
  }
}

function readDescription(url: string): Promise<StreamServiceJSON> {
  return request<StreamServiceJSON>({ url, content: { f: 'json' } })
}
