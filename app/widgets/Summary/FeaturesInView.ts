import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import { readShownFeatures } from 'corvane/layers/features/shownFeatures'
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
  end: { error?: unknown; isComplete?: boolean }
}

/** How long to give the service a rest after each `maxRecordCount` features, in milliseconds. */
const pause = 900
/** How long to wait for a response before it counts as late, in milliseconds. */
const timeout = 12_000

/** Reads the features that a layer shows in the map's view, as many at a time as its service returns. */
export default class FeaturesInView extends Evented<Events> {
  #controller = new AbortController()
  #lateTimer = 0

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
    const { signal } = (this.#controller = new AbortController())
    this.emit('begin', {})
    this.#restartTimer()
    try {
      this.emit('end', { isComplete: await this.#readAll(signal) })
    } catch (error) {
      if (!signal.aborted) this.emit('end', { error })
    } finally {
      if (!signal.aborted) clearTimeout(this.#lateTimer)
    }
  }

  stop(): void {
    clearTimeout(this.#lateTimer)
    this.#controller.abort()
  }

  #restartTimer(): void {
    clearTimeout(this.#lateTimer)
    this.#lateTimer = window.setTimeout(() => this.emit('late', {}), timeout)
  }

  /** Resolves to whether the service has returned all features. */
  async #readAll(signal: AbortSignal): Promise<boolean> {
    const { layer, map, options } = this
    const { extent: geometry, spatialReference: outSpatialReference } = map
    let allFeatures: Graphic[] = []
    let [total, nextPauseCount] = [0, layer.maxRecordCount]
    const readOptions = { signal, concurrency: 1, setTotal: (count: number) => (total = count) }
    const pages = readShownFeatures(layer, { ...options, geometry, outSpatialReference }, readOptions)
    for await (const features of pages) {
      signal.throwIfAborted()
      this.#restartTimer()
      allFeatures = [...allFeatures, ...features]
      this.emit('features', allFeatures)
      if (allFeatures.length < nextPauseCount || allFeatures.length >= total) continue
      nextPauseCount += layer.maxRecordCount
      await new Promise((resolve) => setTimeout(resolve, pause))
    }
    signal.throwIfAborted()
    return pages.isComplete
  }
}
