import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import OperationBase, { type OperationOptions } from '../../../OperationBase'
import refusalIn from '../saving/refusalIn'
import Change from './Change'

export interface FeatureOperationOptions extends OperationOptions {
  featureLayer?: FeatureLayer
  addedGraphics?: Graphic[]
  deletedGraphics?: Graphic[]
  /** How the changed features were, in the order of `postUpdatedGraphics`. */
  preUpdatedGraphics?: Graphic[]
  postUpdatedGraphics?: Graphic[]
  /** How the edit left them, where they may have been changed further meanwhile. */
  postUpdatedStates?: Graphic[]
  /** What was saved with the same one is undone with it. */
  step?: object
}

/** A saved edit of one layer's features. To undo it, or to repeat it, is another edit of them. */
export default abstract class FeatureOperation extends OperationBase {
  override type = 'edit'
  readonly step: object
  /** How the last undo or redo ended. */
  outcome: Promise<void> = Promise.resolve()

  #layer: FeatureLayer | undefined
  #added: Graphic[]
  #deleted: Graphic[]
  #changes: Change[]
  #isDone = true

  constructor(options: FeatureOperationOptions) {
    super(options)
    const { preUpdatedGraphics: before = [], postUpdatedGraphics = [], postUpdatedStates = [] } = options
    this.step = options.step ?? this
    this.#layer = options.featureLayer
    this.#added = options.addedGraphics ?? []
    this.#deleted = options.deletedGraphics ?? []
    this.#changes = postUpdatedGraphics.flatMap((feature, index) =>
      before[index] ? new Change(feature, before[index], postUpdatedStates[index]) : [],
    )
  }

  override performUndo(): void {
    this.#turn(false)
  }

  override performRedo(): void {
    this.#turn(true)
  }

  /** Names the first option that is missing. */
  protected need(
    options: FeatureOperationOptions,
    name: string,
    needed: [option: keyof FeatureOperationOptions, message: string][],
  ): void {
    const missing = needed.find(([option]) => !options[option])
    if (missing) console.error(`In constructor of 'corvane.controls.editing.${name}', ${missing[1]}`)
  }

  #turn(isDone: boolean): void {
    // One that failed goes back to its place in the history without another word to the service.
    if (isDone === this.#isDone) return
    this.#isDone = isDone
    for (const change of this.#changes) {
      if (isDone) change.redo()
      else change.undo()
    }
    const [adds, deletes] = isDone ? [this.#added, this.#deleted] : [this.#deleted, this.#added]
    this.outcome = this.#save(adds, deletes)
    this.outcome.catch(() => (this.#isDone = !isDone))
  }

  async #save(adds: Graphic[], deletes: Graphic[]): Promise<void> {
    const updates = this.#changes.map(({ feature }) => feature)
    const results = await this.#layer?.applyEdits(given(adds), given(updates), given(deletes))
    const refusal = refusalIn(results)
    if (refusal) throw refusal
  }
}

function given(graphics: Graphic[]): Graphic[] | null {
  return graphics.length ? graphics : null
}
