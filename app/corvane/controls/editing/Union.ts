import FeatureOperation, { type FeatureOperationOptions } from './history/FeatureOperation'

/** The undo step for a merge: one feature took the shape of all, and the others were deleted. */
export default class Union extends FeatureOperation {
  override readonly declaredClass = 'corvane.controls.editing.Union'

  constructor(options: FeatureOperationOptions = {}) {
    super({ ...options, label: options.label || 'Union Features' })
    this.checkOptions(options, 'Cut', [
      ['featureLayer', 'featureLayer not provided'],
      ['deletedGraphics', 'addedGraphics for cut not provided'],
      ['preUpdatedGraphics', 'preUpdatedGraphics not provided'],
      ['postUpdatedGraphics', 'postUpdatedGraphics not provided'],
    ])
  }
}
