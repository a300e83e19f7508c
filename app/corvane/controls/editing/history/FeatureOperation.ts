import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import readStored from '../../../layers/features/readStored'
import showMapNotice from '../../../map/showMapNotice'
import jsapi from '../../../nls/jsapi'
import OperationBase, { type OperationOptions } from '../../../OperationBase'
import KeptFile from '../../../unsaved/KeptFile'
import readFiles, { type DeletedFiles } from '../attachments/readFiles'
import Upload from '../attachments/Upload'
import changedSince, { wholeOf } from '../saving/changedSince'
import refusalIn from '../saving/refusalIn'
import Change, { copyOf } from './Change'

/** Someone else has changed a feature after it was checked, but before it was saved. */
export class ChangedMeanwhile extends Error {}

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
  isLost = false
  /** Settles when the last undo or redo has been saved or has failed. */
  outcome: Promise<void> = Promise.resolve()

  #layer: FeatureLayer | undefined
  #added: Graphic[]
  #deleted: Graphic[]
  #changes: Change[]
  /** The original state of the added and deleted features. */
  #known = new Map<Graphic, Graphic>()
  /** The attachments of deleted features. */
  #files: DeletedFiles
  /** The stored state of all these features, as of the last check. */
  #stored: Map<unknown, Graphic> | null = null
  #isDone = true

  constructor(options: FeatureOperationOptions) {
    super(options)
    const { preUpdatedGraphics: before = [], postUpdatedGraphics = [], postUpdatedStates = [] } = options
    this.step = options.step ?? this
    this.#layer = options.featureLayer
    this.#added = options.addedGraphics ?? []
    this.#deleted = options.deletedGraphics ?? []
    this.#files = options.deletedFiles ?? new Map()
    for (const graphic of [...this.#added, ...this.#deleted]) this.#known.set(graphic, copyOf(graphic))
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

  onlyDeletes(way: 'undo' | 'redo'): boolean {
    return !this.#changes.length && (way === 'redo' ? this.#deleted : this.#added).length > 0
  }

  /** The names of values that someone else has changed, and that an undo or redo would overwrite or delete. */
  async findOthers(way: 'undo' | 'redo'): Promise<string[]> {
    const layer = this.#layer
    if (!layer) return []
    const { objectIdField } = layer
    const isDone = way === 'redo'
    const idOf = ({ attributes }: Graphic) => attributes[objectIdField] as number
    const changes = this.#changes.map((change) => change.turnTo(isDone, objectIdField))
    const deletes = isDone ? this.#deleted : this.#added
    const objectIds = [...changes.map(({ after }) => after), ...deletes].map(idOf)
    const stored = await readStored(layer, { objectIds })
    this.#stored = stored
    this.isLost = layer.isServed && changes.some(({ after }) => !stored.has(idOf(after)))
    const known = deletes.map((graphic) => wholeOf(layer, this.#known.get(graphic)!, idOf(graphic), !isDone))
    return changedSince(layer, [...changes, ...known], stored)
  }

  /** Reports the first option that is missing. */
  protected need(
    options: FeatureOperationOptions,
    name: string,
    needed: [option: keyof FeatureOperationOptions, message: string][],
  ): void {
    const missing = needed.find(([option]) => !options[option])
    if (missing) console.error(`In constructor of 'corvane.controls.editing.${name}', ${missing[1]}`)
  }

  #turn(isDone: boolean): void {
    // After a failed undo, `stepHistory` only restores the position in the history, so there is nothing to send.
    if (isDone === this.#isDone) return
    this.#isDone = isDone
    const idField = this.#layer?.objectIdField ?? ''
    const updates = this.#changes.map((change) => {
      const { after } = change.turnTo(isDone, idField)
      const { feature } = change
      if (after.geometry) feature.setGeometry(after.geometry)
      feature.setAttributes({ ...feature.attributes, ...after.attributes })
      return after
    })
    const [adds, deletes] = isDone ? [this.#added, this.#deleted] : [this.#deleted, this.#added]
    this.outcome = this.#save(adds, updates, deletes)
    this.outcome.catch(() => (this.#isDone = !isDone))
  }

  async #save(adds: Graphic[], updates: Graphic[], deletes: Graphic[]): Promise<void> {
    const layer = this.#layer
    if (layer && deletes.length) await readFiles(layer, deletes, this.#files)
    let isSeen = false
    const check = async () => {
      if (isSeen) throw new ChangedMeanwhile()
      isSeen = true
      return this.#stored
    }
    const edits = [given(adds), given(updates), given(deletes)] as const
    const results = await layer?.applyEdits(...edits, null, null, { check })
    const refusal = refusalIn(results)
    // A deleted feature that can't be restored now may be restored later.
    this.isLost ||= refusal?.code === 400 && !adds.length
    if (refusal) throw refusal
    let isWhole = true
    for (const graphic of adds) {
      const place = () => ({ layer: layer!, objectId: Number(graphic.attributes[layer!.objectIdField]) })
      // If someone else has restored the feature and its files, an empty `before` lets the upload find them.
      for (const file of this.#files.get(graphic) ?? [])
        if (file) new Upload(new KeptFile(file), place(), { before: [] })
        else isWhole = false
      this.#files.delete(graphic)
    }
    const map = layer?.getMap()
    if (map && !isWhole) showMapNotice(map, jsapi.widgets.attachmentEditor.NLS_notRestored)
  }
}

function given(graphics: Graphic[]): Graphic[] | null {
  return graphics.length ? graphics : null
}
