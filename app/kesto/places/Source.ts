import type FeatureLayer from 'corvane/layers/FeatureLayer'
import createQueryLayer from './createQueryLayer'
import type { WebMapDetails } from './layerDetails'

/** Milliseconds after which a layer that still hasn't loaded is requested again. */
const timeout = 10_000

/** A configured layer for queries, with its settings from the web map. */
export default class Source<Info extends WebMapDetails & { url?: string }> {
  #layer: FeatureLayer | null = null
  #requestedAt = 0

  constructor(readonly info: Info) {}

  get layer(): FeatureLayer {
    const layer = this.#layer
    const isLate = !layer?.loaded && performance.now() - this.#requestedAt > timeout
    // If the layer couldn't be loaded, try again.
    if (layer && !layer.loadError && !isLate) return layer
    this.#requestedAt = performance.now()
    return (this.#layer = createQueryLayer(this.info.url!, this.info))
  }
}
