import config from '../config'
import kernel from '../kernel'
import request from '../request'
import ServiceGeneratedFeatureCollection, {
  type GeneratedCollection,
  type GeneratedOptions,
} from './ServiceGeneratedFeatureCollection'

/** The entries of a GeoRSS feed, which the portal reads and turns into features. */
export default class GeoRSSLayer extends ServiceGeneratedFeatureCollection {
  override readonly declaredClass: string = 'corvane.layers.GeoRSSLayer'
  override readonly kind = 'feed'
  override readonly isFile = true
  readonly #serviceUrl = config.defaults.geoRSSService || `${kernel._orluneUrl}/rss`

  constructor(url: string, options?: GeneratedOptions) {
    super(url, options)
    void this.read()
  }

  override get hasLegend(): boolean {
    return true
  }

  protected override parse() {
    return request<GeneratedCollection>({
      url: this.#serviceUrl,
      content: {
        url: this.url,
        refresh: this.loaded || undefined,
        outSR: JSON.stringify(this.outSpatialReference.toJson()),
      },
    })
  }
}
