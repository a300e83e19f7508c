import type FeatureLayer from 'corvane/layers/FeatureLayer'
import askedLayer from './askedLayer'
import type { WebMapDetails } from './layerDetails'

/** A configured layer that is asked, as the web map describes it. */
export default class Source<Info extends WebMapDetails & { url?: string }> {
  #layer: FeatureLayer | null = null

  constructor(readonly info: Info) {}

  get layer(): FeatureLayer {
    // One that could not be read gets another try.
    if (!this.#layer || this.#layer.loadError) this.#layer = askedLayer(this.info.url!, this.info)
    return this.#layer
  }
}
