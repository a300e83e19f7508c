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

/** Somebody has changed something between the look at it and the save. */
export class ChangedMeanwhile extends Error {}

export interface FeatureOperationOptions extends OperationOptions {
  featureLayer?: FeatureLayer
  addedGraphics?: Graphic[]
  deletedGraphics?: Graphic[]
  /** What belonged to those. */
  deletedFiles?: DeletedFiles
  /** How the changed features were, in the order of `postUpdatedGraphics`. */
  preUpdatedGraphics?: Graphic[]
  postUpdatedGraphics?: Graphic[]
  /** How the edit left them, where they may have been changed further meanwhile. */
  postUpdatedStates?: Graphic[]
  /** What was saved with the same one is undone with it. */
  step?: object
}

/**
 * A saved edit of one layer's features. To undo it, or to repeat it, is another edit of them, which sends only what it
 * turns: what others have changed in the same features stays.
 */
export default abstract class FeatureOperation extends OperationBase {
  override type = 'edit'
  readonly step: object
  /** It can't be turned any more: somebody else has deleted what was changed, or it may not be as it was. */
  isLost = false
  /** How the last undo or redo ended. */
  outcome: Promise<void> = Promise.resolve()

  #layer: FeatureLayer | undefined
  #added: Graphic[]
  #deleted: Graphic[]
  #changes: Change[]
  /** How the added and the deleted features were. */
  #known = new Map<Graphic, Graphic>()
  /** What belongs to features that are deleted. */
  #files: DeletedFiles
  /** What of all this is still there, as far as that was asked. */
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

  /** Names what somebody else has changed of that which an undo, or a redo, would replace or delete. */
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
    // What was deleted waits for better times.
    this.isLost ||= refusal?.code === 400 && !adds.length
    if (refusal) throw refusal
    let isWhole = true
    for (const graphic of adds) {
      const place = () => ({ layer: layer!, objectId: Number(graphic.attributes[layer!.objectIdField]) })
      // Who else has brought the feature back has brought its files, too.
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
