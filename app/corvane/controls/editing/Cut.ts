import FeatureOperation, { type FeatureOperationOptions } from './history/FeatureOperation'

/** The undo step for a cut: each feature kept one piece, and the other pieces were added. */
export default class Cut extends FeatureOperation {
  override readonly declaredClass = 'corvane.controls.editing.Cut'

  constructor(options: FeatureOperationOptions = {}) {
    super({ ...options, label: options.label || 'Cut Features' })
    this.checkOptions(options, 'Cut', [
      ['featureLayer', 'featureLayer not provided'],
      ['addedGraphics', 'addedGraphics for cut not provided'],
      ['preUpdatedGraphics', 'preUpdatedGraphics not provided'],
      ['postUpdatedGraphics', 'postUpdatedGraphics not provided'],
    ])
  }
}
