import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import { readShown } from 'corvane/layers/features/shownFeatures'
import type CorvaneMap from 'corvane/map'
import Evented from 'toolkit/Evented'

interface Options {
  outFields: string[]
  /** Whether to read geometries, too. They are in the map's coordinate system. */
  returnGeometry: boolean
}

interface Events {
  begin: object
  /** All features received so far. */
  features: Graphic[]
  /** The service hasn't responded for a while, but still may. */
  late: object
  end: { error?: unknown; isWhole?: boolean }
}

/** How long to give the service a rest after each `maxRecordCount` features, in milliseconds. */
const pause = 900
/** How long to wait for a response before it counts as late, in milliseconds. */
const patience = 12_000

/** Reads the features that a layer shows in the map's view, as many at a time as its service returns. */
export default class FeaturesInView extends Evented<Events> {
  #run = new AbortController()
  #lateness = 0

  constructor(
    private layer: FeatureLayer,
    private map: CorvaneMap,
    private options: Options,
  ) {
    super()
  }

  /** Call this after every change of the view or the layer. It cancels earlier requests. */
  async read(): Promise<void> {
    this.stop()
    const { signal } = (this.#run = new AbortController())
    this.emit('begin', {})
    this.#await()
    try {
      this.emit('end', { isWhole: await this.#readAll(signal) })
    } catch (error) {
      if (!signal.aborted) this.emit('end', { error })
    } finally {
      if (!signal.aborted) clearTimeout(this.#lateness)
    }
  }

  stop(): void {
    clearTimeout(this.#lateness)
    this.#run.abort()
  }

  #await(): void {
    clearTimeout(this.#lateness)
    this.#lateness = window.setTimeout(() => this.emit('late', {}), patience)
  }

  /** Resolves to whether the service has returned all features. */
  async #readAll(signal: AbortSignal): Promise<boolean> {
    const { layer, map, options } = this
    const { extent: geometry, spatialReference: outSpatialReference } = map
    let found: Graphic[] = []
    let [total, rest] = [0, layer.maxRecordCount]
    const reading = { signal, together: 1, expect: (count: number) => (total = count) }
    const pages = readShown(layer, { ...options, geometry, outSpatialReference }, reading)
    for await (const features of pages) {
      signal.throwIfAborted()
      this.#await()
      found = [...found, ...features]
      this.emit('features', found)
      if (found.length < rest || found.length >= total) continue
      rest += layer.maxRecordCount
      await new Promise((resolve) => setTimeout(resolve, pause))
    }
    signal.throwIfAborted()
    return pages.isWhole
  }
}
