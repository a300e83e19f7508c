import FeatureOperation, { type FeatureOperationOptions } from './history/FeatureOperation'

/** Features were merged: one took the shape of all, the others were deleted. */
export default class Union extends FeatureOperation {
  override readonly declaredClass = 'corvane.controls.editing.Union'

  constructor(options: FeatureOperationOptions = {}) {
    super({ ...options, label: options.label || 'Union Features' })
    this.need(options, 'Cut', [
      ['featureLayer', 'featureLayer not provided'],
      ['deletedGraphics', 'addedGraphics for cut not provided'],
      ['preUpdatedGraphics', 'preUpdatedGraphics not provided'],
      ['postUpdatedGraphics', 'postUpdatedGraphics not provided'],
    ])
  }
}
