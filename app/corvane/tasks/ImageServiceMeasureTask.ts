import { normalize } from '../geometry/normalizeUtils'
import type { CancellablePromise } from '../request'
import type ImageServiceMeasureParameters from './ImageServiceMeasureParameters'
import Task, { type Callback, type Errback } from './Task'

/** A quantity that the service measured. */
export interface MeasuredValue {
  value?: number
  displayValue?: string
  uncertainty?: number
  unit?: string
}

/** The measured quantities by name, and the image that they were measured in. */
export interface MeasureResponse {
  name?: string
  sensorName?: string
  point?: { x: number; y: number; z?: number }
  [quantity: string]: unknown
}

/** Requests measurements in the images of an image service. */
export default class ImageServiceMeasureTask extends Task {
  override readonly declaredClass = 'corvane.tasks.ImageServiceMeasureTask'

  constructor(url: string) {
    super(url)
    this._url.path = `${this._url.path.replace(/\/+$/, '')}/measure`
    this._eventMap = { complete: ['result'] }
    this.registerConnectEvents()
  }

  execute(
    parameters: ImageServiceMeasureParameters,
    callback?: Callback<[MeasureResponse]>,
    errback?: Errback,
  ): CancellablePromise<MeasureResponse> {
    const { fromGeometry, toGeometry } = parameters
    const content = parameters.toJson({
      fromGeometry: fromGeometry && normalize(fromGeometry),
      toGeometry: toGeometry && normalize(toGeometry),
    })
    return this.sendAndReport('', this._encode(content), (response: MeasureResponse) => response, {
      hook: 'onComplete',
      callback,
      errback,
    })
  }
}
