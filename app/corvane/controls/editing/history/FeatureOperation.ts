import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import readStored from '../../../layers/features/readStored'
import showMapNotice from '../../../map/showMapNotice'
import jsapi from '../../../nls/jsapi'
import OperationBase, { type OperationOptions } from '../../../OperationBase'
import StoredFile from '../../../unsaved/StoredFile'
import backUpAttachments, { type DeletedFiles } from '../attachments/backUpAttachments'
import Upload from '../attachments/Upload'
import findEditError from '../saving/findEditError'
import listConflicts, { toExpectation } from '../saving/listConflicts'
import Change, { copyOf } from './Change'

/** Someone else has changed a feature after it was checked, but before it was saved. */
export class ConcurrentChangeError extends Error {}

export interface FeatureOperationOptions extends OperationOptions {
  featureLayer?: FeatureLayer
  addedGraphics?: Graphic[]
  deletedGraphics?: Graphic[]
  /** The attachments of the deleted features. */
  deletedFiles?: DeletedFiles
  /** The changed features before the edit, in the order of `postUpdatedGraphics`. */
  preUpdatedGraphics?: Graphic[]
  postUpdatedGraphics?: Graphic[]
  /** The changed features right after the edit, if they may have changed further since. */
  postUpdatedStates?: Graphic[]
  /** Operations with the same `step` are undone together. */
  step?: object
}

/**
 * A saved edit of one layer's features. Undo and redo are new edits, which send only what this one has changed. Other
 * changes that someone has made to the same features stay.
 */
export default abstract class FeatureOperation extends OperationBase {
  override type = 'edit'
  readonly step: object
  /** Whether undo and redo are impossible by now: a changed feature was deleted, or its old state isn't allowed. */
  isObsolete = false
  /** Settles when the last undo or redo has been saved or has failed. */
  outcome: Promise<void> = Promise.resolve()

  #layer: FeatureLayer | undefined
  #added: Graphic[]
  #deleted: Graphic[]
  #changes: Change[]
  /** The original state of the added and deleted features. */
  #originals = new Map<Graphic, Graphic>()
  /** The attachments of deleted features. */
  #deletedFiles: DeletedFiles
  /** The stored state of all these features, as of the last check. */
  #stored: Map<unknown, Graphic> | null = null
  #isApplied = true

  constructor(options: FeatureOperationOptions) {
    super(options)
    const { preUpdatedGraphics: before = [], postUpdatedGraphics = [], postUpdatedStates = [] } = options
    this.step = options.step ?? this
    this.#layer = options.featureLayer
    this.#added = options.addedGraphics ?? []
    this.#deleted = options.deletedGraphics ?? []
    this.#deletedFiles = options.deletedFiles ?? new Map()
    for (const graphic of [...this.#added, ...this.#deleted]) this.#originals.set(graphic, copyOf(graphic))
    this.#changes = postUpdatedGraphics.flatMap((feature, index) =>
      before[index] ? new Change(feature, before[index], postUpdatedStates[index]) : [],
    )
  }

  override performUndo(): void {
    this.#apply(false)
  }

  override performRedo(): void {
    this.#apply(true)
  }

  onlyDeletes(direction: 'undo' | 'redo'): boolean {
    return !this.#changes.length && (direction === 'redo' ? this.#deleted : this.#added).length > 0
  }

  /** The names of values that someone else has changed, and that an undo or redo would overwrite or delete. */
  async findConflicts(direction: 'undo' | 'redo'): Promise<string[]> {
    const layer = this.#layer
    if (!layer) return []
    const { objectIdField } = layer
    const isRedo = direction === 'redo'
    const idOf = ({ attributes }: Graphic) => attributes[objectIdField] as number
    const changes = this.#changes.map((change) => change.getDifference(isRedo, objectIdField))
    const deletes = isRedo ? this.#deleted : this.#added
    const objectIds = [...changes.map(({ after }) => after), ...deletes].map(idOf)
    const stored = await readStored(layer, { objectIds })
    this.#stored = stored
    this.isObsolete = layer.hasService && changes.some(({ after }) => !stored.has(idOf(after)))
    const expectedDeletes = deletes.map((graphic) =>
      toExpectation(layer, this.#originals.get(graphic)!, idOf(graphic), !isRedo),
    )
    return listConflicts(layer, [...changes, ...expectedDeletes], stored)
  }

  /** Reports the first option that is missing. */
  protected checkOptions(
    options: FeatureOperationOptions,
    name: string,
    required: [option: keyof FeatureOperationOptions, message: string][],
  ): void {
    const missing = required.find(([option]) => !options[option])
    if (missing) console.error(`In constructor of 'corvane.controls.editing.${name}', ${missing[1]}`)
  }

  #apply(isRedo: boolean): void {
    // After a failed undo, `stepHistory` only restores the position in the history, so there is nothing to send.
    if (isRedo === this.#isApplied) return
    this.#isApplied = isRedo
    const idField = this.#layer?.objectIdField ?? ''
    const updates = this.#changes.map((change) => {
      const { after } = change.getDifference(isRedo, idField)
      const { feature } = change
      if (after.geometry) feature.setGeometry(after.geometry)
      feature.setAttributes({ ...feature.attributes, ...after.attributes })
      return after
    })
    const [adds, deletes] = isRedo ? [this.#added, this.#deleted] : [this.#deleted, this.#added]
    this.outcome = this.#save(adds, updates, deletes)
    this.outcome.catch(() => (this.#isApplied = !isRedo))
  }

  async #save(adds: Graphic[], updates: Graphic[], deletes: Graphic[]): Promise<void> {
    const layer = this.#layer
    if (layer && deletes.length) await backUpAttachments(layer, deletes, this.#deletedFiles)
    let hasChecked = false
    const check = async () => {
      if (hasChecked) throw new ConcurrentChangeError()
      hasChecked = true
      return this.#stored
    }
    const edits = [nullIfEmpty(adds), nullIfEmpty(updates), nullIfEmpty(deletes)] as const
    const results = await layer?.applyEdits(...edits, null, null, { check })
    const error = findEditError(results)
    // A deleted feature that can't be restored now may be restored later.
    this.isObsolete ||= error?.code === 400 && !adds.length
    if (error) throw error
    let isComplete = true
    for (const graphic of adds) {
      const getTarget = () => ({ layer: layer!, objectId: Number(graphic.attributes[layer!.objectIdField]) })
      // If someone else has restored the feature and its files, an empty `before` lets the upload find them.
      for (const file of this.#deletedFiles.get(graphic) ?? [])
        if (file) new Upload(new StoredFile(file), getTarget(), { before: [] })
        else isComplete = false
      this.#deletedFiles.delete(graphic)
    }
    const map = layer?.getMap()
    if (map && !isComplete) showMapNotice(map, jsapi.widgets.attachmentEditor.NLS_notRestored)
  }
}

function nullIfEmpty(graphics: Graphic[]): Graphic[] | null {
  return graphics.length ? graphics : null
}
