import type FeatureLayer from 'corvane/layers/FeatureLayer'
import askedLayer from './askedLayer'
import type { WebMapDetails } from './layerDetails'

/** Milliseconds; whoever asks again after so long without a description wants another try. */
const patience = 10_000

/** A configured layer that is asked, as the web map describes it. */
export default class Source<Info extends WebMapDetails & { url?: string }> {
  #layer: FeatureLayer | null = null
  #askedAt = 0

  constructor(readonly info: Info) {}

  get layer(): FeatureLayer {
    const layer = this.#layer
    const isLate = !layer?.loaded && performance.now() - this.#askedAt > patience
    // One that could not be read gets another try.
    if (layer && !layer.loadError && !isLate) return layer
    this.#askedAt = performance.now()
    return (this.#layer = askedLayer(this.info.url!, this.info))
  }
}
