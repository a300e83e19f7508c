import FeatureOperation, { type FeatureOperationOptions } from './history/FeatureOperation'

/** The undo step for changed features. */
export default class Update extends FeatureOperation {
  override readonly declaredClass = 'corvane.controls.editing.Update'

  constructor(options: FeatureOperationOptions = {}) {
    super({ ...options, label: options.label || 'Update Features' })
    this.checkOptions(options, 'Update', [
      ['featureLayer', 'featureLayer not provided'],
      ['preUpdatedGraphics', 'preUpdatedGraphics not provided'],
      ['postUpdatedGraphics', 'postUpdatedGraphics not provided'],
    ])
  }
}
