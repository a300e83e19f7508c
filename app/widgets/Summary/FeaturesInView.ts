import { heed } from 'corvane/deferredUtils'
import type Point from 'corvane/geometry/Point'
import { load, project } from 'corvane/geometry/projection'
import Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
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
  end: { error?: unknown }
}

/** Milliseconds between two requests for features. */
const pause = 900
/** Milliseconds after which an answer is late. */
const patience = 12_000

/** Reads what a layer has in the map's view, as many features at a time as its service gives. */
export default class FeaturesInView extends Evented<Events> {
  #features: Graphic[] = []
  /** Of those that are still to be asked for. */
  #ids: (number | string)[] = []
  #run = new AbortController()
  #isOutdated = false
  #lateness = 0

  constructor(
    private layer: FeatureLayer,
    private map: CorvaneMap,
    private options: Options,
  ) {
    super()
  }

  /** For every change of the view or the layer. One that comes between two slices is seen to after the last. */
  read(): void {
    if (this.#ids.length) this.#isOutdated = true
    else void this.#read()
  }

  stop(): void {
    clearTimeout(this.#lateness)
    this.#run.abort()
    this.#ids = []
  }

  async #read(): Promise<void> {
    this.stop()
    this.#run = new AbortController()
    const { signal } = this.#run
    this.#isOutdated = false
    this.#features = []
    this.emit('begin', {})
    this.#await()
    try {
      if (this.layer.isServed) await this.#askService(signal)
      else this.#take(await this.#findInPage(), signal)
      clearTimeout(this.#lateness)
      this.emit('end', {})
    } catch (error) {
      if (signal.aborted) return
      clearTimeout(this.#lateness)
      this.#ids = []
      this.emit('end', { error })
    }
    if (this.#isOutdated) void this.#read()
  }

  #await(): void {
    clearTimeout(this.#lateness)
    this.#lateness = window.setTimeout(() => this.emit('late', {}), patience)
  }

  #take(features: Graphic[], signal: AbortSignal): void {
    signal.throwIfAborted()
    this.#await()
    this.#features = [...this.#features, ...features]
    this.emit('features', this.#features)
  }

  async #askService(signal: AbortSignal): Promise<void> {
    const { layer, map } = this
    const ids = await heed(layer.queryIds({ geometry: map.extent }), signal)
    signal.throwIfAborted()
    this.#ids = ids
    if (!ids.length) this.#take([], signal)
    while (this.#ids.length) {
      await this.#askSlice(this.#ids.splice(0, layer.maxRecordCount || 1000), signal)
      if (this.#ids.length) await new Promise((resolve) => setTimeout(resolve, pause))
      signal.throwIfAborted()
    }
  }

  async #askSlice(objectIds: (number | string)[], signal: AbortSignal): Promise<void> {
    const { layer, map, options } = this
    const { objectIdField } = layer
    const asked = layer.queryFeatures({
      ...{ objectIds, outSpatialReference: map.spatialReference, returnGeometry: options.returnGeometry },
      outFields: [objectIdField, ...options.outFields],
    })
    const { features, exceededTransferLimit } = await heed(asked, signal)
    this.#take(features, signal)
    if (!exceededTransferLimit || !features.length) return
    // Some services hand out fewer than they promise.
    const known = new Set(features.map(({ attributes }) => attributes[objectIdField]))
    const missing = objectIds.filter((id) => !known.has(id))
    if (missing.length) await this.#askSlice(missing, signal)
  }

  /** Without a service the page holds them all. The view may lie on both sides of the date line. */
  async #findInPage(): Promise<Graphic[]> {
    const { layer, options } = this
    const { extent, spatialReference } = this.map
    const parts = extent.normalize().map((geometry) => layer.queryFeatures({ geometry }))
    const features = [...new Set((await Promise.all(parts)).flatMap((found) => found.features))]
    const own = features[0]?.geometry?.spatialReference
    if (!options.returnGeometry || !own || own.equals(spatialReference)) return features
    await load(own, spatialReference)
    return features.map(
      ({ geometry, attributes }) =>
        new Graphic(project(geometry as Point, spatialReference), null, attributes),
    )
  }
}
