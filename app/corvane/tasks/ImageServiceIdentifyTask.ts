import { normalize } from '../geometry/normalizeUtils'
import type { CancellablePromise } from '../request'
import type ImageServiceIdentifyParameters from './ImageServiceIdentifyParameters'
import ImageServiceIdentifyResult, { type ImageServiceIdentifyResultJSON } from './ImageServiceIdentifyResult'
import Task, { type Callback, type Errback } from './Task'

/** Reads the pixel values of an image service at a location. */
export default class ImageServiceIdentifyTask extends Task {
  override readonly declaredClass = 'corvane.tasks.ImageServiceIdentifyTask'

  constructor(url: string) {
    super(url)
    this._url.path = `${this._url.path.replace(/\/+$/, '')}/identify`
    this._eventMap = { complete: ['result'] }
    this.registerConnectEvents()
  }

  execute(
    parameters: ImageServiceIdentifyParameters,
    callback?: Callback<[ImageServiceIdentifyResult]>,
    errback?: Errback,
  ): CancellablePromise<ImageServiceIdentifyResult> {
    const { geometry } = parameters
    const content = parameters.toJson({ geometry: geometry && normalize(geometry) })
    const read = (response: ImageServiceIdentifyResultJSON) => new ImageServiceIdentifyResult(response)
    return this.sendAndReport('', this._encode(content), read, { hook: 'onComplete', callback, errback })
  }
}
