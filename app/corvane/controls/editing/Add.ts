import FeatureOperation, { type FeatureOperationOptions } from './history/FeatureOperation'

/** The undo step for added features. */
export default class Add extends FeatureOperation {
  override readonly declaredClass = 'corvane.controls.editing.Add'

  constructor(options: FeatureOperationOptions = {}) {
    super({ ...options, label: options.label || 'Add Features' })
    this.checkOptions(options, 'Add', [
      ['featureLayer', 'featureLayer is not provided'],
      ['addedGraphics', 'no graphics provided'],
    ])
  }
}
