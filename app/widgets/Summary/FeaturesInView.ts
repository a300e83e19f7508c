import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import { readShown } from 'corvane/layers/features/shownFeatures'
import type CorvaneMap from 'corvane/map'
import Evented from 'toolkit/Evented'

interface Options {
  outFields: string[]
  /** Whether the places are needed, too; they come in the map's coordinates. */
  returnGeometry: boolean
}

interface Events {
  begin: object
  /** All that have come so far. */
  features: Graphic[]
  /** Nothing has come for a while; it may come all the same. */
  late: object
  end: { error?: unknown; isWhole?: boolean }
}

/** Milliseconds that a service rests after as many features as it says it hands out at once. */
const pause = 900
/** Milliseconds after which an answer is late. */
const patience = 12_000

/** Reads what a layer shows in the map's view, as many features at a time as its service gives. */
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

  /** For every change of the view or the layer. What was asked before is given up. */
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

  /** Answers whether the service has kept nothing back. */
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
