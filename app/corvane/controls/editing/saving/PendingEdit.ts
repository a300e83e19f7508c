import type Geometry from '../../../geometry/Geometry'
import type Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import FeatureLayer from '../../../layers/FeatureLayer'
import { isUnanswered, lastIdOf } from '../../../layers/features/deliver'
import jsapi from '../../../nls/jsapi'
import type KeptFile from '../../../unsaved/KeptFile'
import Add from '../Add'
import readFiles, { type DeletedFiles } from '../attachments/readFiles'
import Upload from '../attachments/Upload'
import Cut from '../Cut'
import Delete from '../Delete'
import { copyOf } from '../history/Change'
import type FeatureOperation from '../history/FeatureOperation'
import Union from '../Union'
import Update from '../Update'
import changedSince, { wholeOf } from './changedSince'
import type LayerEdit from './LayerEdit'
import PendingChange from './PendingChange'
import refusalIn from './refusalIn'

interface Outcome {
  /** What was saved, for the history. */
  operation?: FeatureOperation
  failure?: Error | null
}

/** What somebody did to the features of one layer, until the service has it. */
export default class PendingEdit {
  readonly layer: FeatureLayer
  adds: Graphic[]
  changes: PendingChange[]
  deletes: Graphic[]
  /** Of the first new feature. */
  files: KeptFile[]
  /** A try that wasn't answered may have arrived all the same. */
  isUnsure = false
  /** Somebody else may have changed the same meanwhile. */
  isLate = false
  /** What is added gets a higher object id. */
  readonly lastId: number
  #seen: Map<Graphic, Graphic>
  /** Somebody else has: the user was told, and may replace that. */
  isWarned = false

  readonly putRight: LayerEdit['putRight']

  constructor(
    { layer, adds, updates, deletes, preUpdates, files, putRight }: LayerEdit & { layer: FeatureLayer },
    /** What all edits have that were made at once; without it they don't enter the history. */
    private step?: object,
  ) {
    this.layer = layer
    this.adds = adds ?? []
    this.deletes = deletes ?? []
    this.files = files ?? []
    this.putRight = putRight
    this.#seen = new Map(this.deletes.map((graphic) => [graphic, copyOf(graphic)]))
    this.lastId = adds?.length ? lastIdOf(layer) : 0
    this.changes = (updates ?? []).map(
      (graphic, index) => new PendingChange(layer, graphic, preUpdates?.[index]),
    )
    this.#tidy()
  }

  /** What is to be deleted, as it was for whoever wished that. */
  get seenDeletes(): Graphic[] {
    return this.deletes.map((graphic) => this.#seen.get(graphic)!)
  }

  get isEmpty(): boolean {
    return !this.adds.length && !this.changes.length && !this.deletes.length
  }

  /** The shapes that would be lost if it were given up. */
  get shapes(): Geometry[] {
    return [...this.adds, ...this.changes.map(({ after }) => after)].flatMap(({ geometry }) => geometry ?? [])
  }

  /** What the service doesn't take stays here, to be sent again. `isAsked`: by the user, who has read why. */
  async send(isAsked = false): Promise<Outcome> {
    const { layer, changes: sent } = this
    try {
      if (this.isLate && !(isAsked && this.isWarned)) {
        const names = await changedSince(layer, [
          ...this.changes.flatMap(({ expectation }) => expectation ?? []),
          ...this.seenDeletes.map((seen) => wholeOf(layer, seen, seen.attributes[layer.objectIdField])),
        ])
        this.isWarned = names.length > 0
        if (this.isWarned) {
          this.isUnsure = false
          return { failure: new Error(changedText(names, !this.changes.length)) }
        }
      }
      this.changes = this.changes.filter((change) => change.keepNews())
      const { adds, changes, deletes } = this
      if (this.isEmpty) return {}
      const updates = changes.map(({ update }) => update)
      const isUndoable = this.step && deletes.length
      const [last, files] = isUndoable
        ? await Promise.all([this.#readDeletes(), readFiles(layer, deletes)])
        : [[], undefined]
      const results = await layer.applyEdits(adds, updates, deletes)
      this.isUnsure = false
      // Who brings them back brings back what others have written, too.
      for (const [graphic, { geometry, attributes }] of last)
        Object.assign(graphic, { geometry, attributes: { ...graphic.attributes, ...attributes } })
      const isSaved = (list: { success: boolean }[]) => (_: unknown, index: number) => !!list[index]?.success
      const operation = this.#take(
        adds.filter(isSaved(results.adds)),
        changes.filter(isSaved(results.updates)),
        deletes.filter(isSaved(results.deletes)),
        files,
      )
      return { operation, failure: refusalIn(results) }
    } catch (error) {
      this.isUnsure = isUnanswered(error)
      return { failure: error as Error }
    } finally {
      this.isLate = true
      for (const change of sent) change.isOnWay = false
    }
  }

  /** Leaves to a later edit what that one changes, too. What belongs together with others stays whole. */
  giveWayTo({ changes }: PendingEdit): void {
    if (this.adds.length || this.deletes.length) return
    for (const change of this.changes) for (const later of changes) change.giveWayTo(later)
    this.#tidy()
  }

  /** After an edit was given up, what the service really has is shown. */
  async forget(): Promise<void> {
    const { layer } = this
    const selected = layer.getSelectedFeatures()
    const read = (features: Graphic[], method: number) => {
      const objectIds = features.map(({ attributes }) => attributes[layer.objectIdField] as number)
      return layer.selectFeatures({ objectIds }, method)
    }
    try {
      const found = selected.length ? await read(selected, FeatureLayer.SELECTION_ADD) : []
      // What somebody else has deleted goes.
      if (found.length && found.length < selected.length) await read(found, FeatureLayer.SELECTION_NEW)
      else if (found.length < selected.length) layer.clearSelection()
    } catch (error) {
      console.error(error)
    }
    layer.refresh()
  }

  /** What is deleted, as it is now. */
  async #readDeletes(): Promise<[Graphic, Graphic][]> {
    const { layer, deletes } = this
    const idOf = ({ attributes }: Graphic) => attributes[layer.objectIdField] as number
    const { features } = await layer.queryFeatures({ objectIds: deletes.map(idOf), outFields: ['*'] })
    return deletes.flatMap((graphic) => {
      const now = features.find((feature) => idOf(feature) === idOf(graphic))
      return now ? [[graphic, now]] : []
    })
  }

  #tidy(): void {
    this.changes = this.changes.filter(({ isEmpty }) => !isEmpty)
  }

  /** Takes out what is saved, as an operation that can be undone. */
  #take(
    adds: Graphic[],
    changes: PendingChange[],
    deletes: Graphic[],
    deletedFiles?: DeletedFiles,
  ): FeatureOperation | undefined {
    const rest = <T>(all: T[], gone: T[]) => all.filter((one) => !gone.includes(one))
    this.adds = rest(this.adds, adds)
    this.changes = rest(this.changes, changes)
    this.deletes = rest(this.deletes, deletes)
    const [first] = adds
    if (first) {
      const objectId = Number(first.attributes[this.layer.objectIdField])
      for (const file of this.files.splice(0)) new Upload(file, { layer: this.layer, objectId })
    }
    if (!this.step) return
    const known = changes.filter(({ before }) => before)
    const states = known.map((change) => change.settle()!)
    const Operation = operationFor(known.length, adds.length, deletes.length)
    return (
      Operation &&
      new Operation({
        featureLayer: this.layer,
        addedGraphics: adds,
        deletedGraphics: deletes,
        deletedFiles,
        preUpdatedGraphics: known.map(({ before }) => before!),
        postUpdatedGraphics: known.map(({ feature }) => feature),
        postUpdatedStates: states,
        step: this.step,
      })
    )
  }
}

/** Asks whether it is to be replaced all the same, or deleted. */
export function changedText(names: string[], isDeletion: boolean): string {
  const { NLS_changedSince, NLS_deleteChanged } = jsapi.widgets.editor.saving
  return substitute({ names: names.join(', ') }, isDeletion ? NLS_deleteChanged : NLS_changedSince)
}

function operationFor(changed: number, added: number, deleted: number) {
  if (changed && added) return Cut
  if (changed && deleted) return Union
  if (added) return Add
  if (deleted) return Delete
  return changed ? Update : undefined
}
