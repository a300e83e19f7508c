import FeatureOperation, { type FeatureOperationOptions } from './history/FeatureOperation'

/** The undo step for deleted features. */
export default class Delete extends FeatureOperation {
  override readonly declaredClass = 'corvane.controls.editing.Delete'

  constructor(options: FeatureOperationOptions = {}) {
    super({ ...options, label: options.label || 'Delete Features' })
    this.checkOptions(options, 'Add', [
      ['featureLayer', 'featureLayer is not provided'],
      ['deletedGraphics', 'no graphics provided'],
    ])
  }
}
