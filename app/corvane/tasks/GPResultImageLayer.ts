import type Extent from '../geometry/Extent'
import { withParameters } from '../io/parameters'
import OrluneDynamicMapServiceLayer, {
  type DynamicServiceOptions,
} from '../layers/OrluneDynamicMapServiceLayer'
import { urlToObject } from '../urlUtils'
import { encodeReference } from './encoding'

/** One result of a finished job, as the service draws it. */
export default class GPResultImageLayer extends OrluneDynamicMapServiceLayer {
  override readonly declaredClass = 'corvane.tasks._GPResultImageLayer'
  /** The parameters of every image request. */
  _params: Record<string, unknown>

  constructor(url: string, options: DynamicServiceOptions = {}) {
    const extent = options.imageParameters?.bbox?.toJson()
    // A result has no description of its own.
    const resourceInfo = { initialExtent: extent, fullExtent: extent }
    super(url, { ...options, resourceInfo })
    this._params = { ...urlToObject(url).query }
  }

  /** Print services can't request images from the URL of a job. */
  override _printSource(): null {
    return null
  }

  override getImageUrl(
    extent: Extent,
    width: number,
    height: number,
    callback: (url: string | null) => void,
  ): void {
    const reference = encodeReference(extent.spatialReference)
    Object.assign(this._params, {
      f: 'image',
      bbox: JSON.stringify(extent.toJson()),
      bboxSR: reference,
      imageSR: reference,
      size: `${width},${height}`,
    })
    callback(withParameters(urlToObject(this.url).path, this._params))
  }
}
