import type Geometry from '../../../geometry/Geometry'
import type Graphic from '../../../graphic'
import type ServiceError from '../../../io/ServiceError'
import { substitute } from '../../../lang'
import FeatureLayer from '../../../layers/FeatureLayer'
import { isOutcomeUnknown } from '../../../layers/features/deliverEdits'
import readStored from '../../../layers/features/readStored'
import jsapi from '../../../nls/jsapi'
import type StoredFile from '../../../unsaved/StoredFile'
import Add from '../Add'
import backUpAttachments, { type DeletedFiles } from '../attachments/backUpAttachments'
import Upload from '../attachments/Upload'
import Cut from '../Cut'
import Delete from '../Delete'
import { copyOf } from '../history/Change'
import type FeatureOperation from '../history/FeatureOperation'
import Union from '../Union'
import Update from '../Update'
import findEditError from './findEditError'
import type LayerEdit from './LayerEdit'
import listConflicts, { toExpectation } from './listConflicts'
import PendingChange, { withOwnChanges } from './PendingChange'

interface Outcome {
  /** What was saved, for the undo history. */
  operation?: FeatureOperation
  failure?: Error | null
}

/** The maximum number of features in one request, for edits with `isBatch`. */
export const batchSize = 300

/** The last request for each feature, from any tool. The next one waits for it, so that they arrive in order. */
const lastRequests = new WeakMap<Graphic, Promise<Outcome>>()

/** A user's edit of one layer's features, until the service has saved it. */
export default class PendingEdit {
  readonly layer: FeatureLayer
  adds: Graphic[]
  changes: PendingChange[]
  deletes: Graphic[]
  /** Attachments for the first new feature. */
  files: StoredFile[]
  /** Whether a request got no response, but may have been saved. */
  isOutcomeUnknown = false
  /** Whether the form or the service has rejected the edit, so that it has to be corrected first. */
  isRejected: boolean
  /** The features to delete, as the user has seen them. `#conflicts` has newer states that the user was told about. */
  #seenStates: Map<Graphic, Graphic>
  #conflicts = new Map<Graphic, Graphic>()
  /**
   * The last stored state of the features to delete, and their files. They have to outlast an attempt without a
   * response, which may have deleted the features.
   */
  #storedStates = new Map<Graphic, Graphic>()
  #deletedFiles: DeletedFiles = new Map()

  readonly isBatch: boolean
  readonly reopenForm: LayerEdit['reopenForm']
  readonly onEnd: LayerEdit['onEnd']
  readonly #onSend: LayerEdit['onSend']

  constructor(
    { layer, adds, updates, deletes, preUpdates, files, ...options }: LayerEdit & { layer: FeatureLayer },
    /** The same object for all edits that were made together. Without it, they don't enter the undo history. */
    private step?: object,
  ) {
    this.layer = layer
    this.adds = adds ?? []
    this.deletes = deletes ?? []
    this.files = files ?? []
    this.isBatch = !!options.isBatch
    this.isRejected = !!options.hasInvalidInput
    this.reopenForm = options.reopenForm
    this.onEnd = options.onEnd
    this.#onSend = options.onSend
    this.#seenStates = new Map(this.deletes.map((graphic) => [graphic, copyOf(graphic)]))
    this.changes = (updates ?? []).map(
      (graphic, index) => new PendingChange(layer, graphic, preUpdates?.[index], this.isBatch),
    )
    this.#removeEmptyChanges()
  }

  /** The features to delete, as the user has seen them. */
  get seenDeletes(): Graphic[] {
    return this.deletes.map((graphic) => this.#seenStates.get(graphic)!)
  }

  get isEmpty(): boolean {
    return !this.adds.length && !this.changes.length && !this.deletes.length
  }

  /** The shapes that would be lost if the user gave up the edit. */
  get shapes(): Geometry[] {
    return [...this.adds, ...this.changes.map(({ after }) => after)].flatMap(({ geometry }) => geometry ?? [])
  }

  /**
   * Sends the edit. What the service doesn't save stays here for the next attempt. `isManual` means that the user
   * requested this and knows why it failed before. `canSend` is checked right before each request.
   */
  send(isManual: boolean, canSend: () => boolean): Promise<Outcome> {
    const { changes, deletes } = this
    const features = [
      ...changes.map(({ feature }) => feature),
      ...deletes.map((graphic) => this.#findGraphic(graphic)),
    ]
    const earlier = Promise.all(new Set(features.map((feature) => lastRequests.get(feature))))
    const outcome = earlier.then(() => this.#send(isManual, canSend))
    for (const feature of features) lastRequests.set(feature, outcome)
    return outcome
  }

  async #send(isManual: boolean, canSend: () => boolean): Promise<Outcome> {
    const { isBatch, changes: submitted } = this
    const outcome: Outcome = {}
    try {
      if (isManual) this.#overwriteConflicts()
      this.changes = submitted.filter((change) => change.keepChanged())
      const remaining = this.changes
      const size = isBatch ? batchSize : remaining.length || 1
      for (let start = 0; !this.isEmpty && (start === 0 || start < remaining.length); start += size) {
        const batch = remaining.slice(start, start + size)
        // Check all features before sending the first batch, so that the user is asked only once.
        const results = await this.#sendBatch(batch, canSend, start ? batch : remaining)
        outcome.operation = results.operation
        outcome.failure ??= results.failure
      }
      return outcome
    } catch (error) {
      return { failure: error as Error }
    } finally {
      for (const change of submitted) change.isPending = false
    }
  }

  /** Sends some changes, after checking whether someone else has changed the features in `checked`. */
  async #sendBatch(
    changes: PendingChange[],
    canSend: () => boolean,
    checked: PendingChange[],
  ): Promise<Outcome> {
    const { layer, adds, deletes, isBatch } = this
    const updates = changes.map(({ update }) => update)
    const idOf = ({ attributes }: Graphic) => attributes[layer.objectIdField] as number
    let wasSent = false
    const check = async () => {
      wasSent = false
      const objectIds = [...checked.map(({ update }) => update), ...deletes].map(idOf)
      const stored = await readStored(layer, { objectIds })
      for (const change of checked)
        change.resetInvalidValues(stored.get(idOf(change.update)) ?? change.update)
      for (const [index, { update }] of changes.entries()) updates[index]!.attributes = update.attributes
      this.#checkConflicts(checked, stored)
      for (const graphic of deletes) {
        const current = stored.get(idOf(graphic))
        if (current) this.#storedStates.set(graphic, current)
      }
      if (this.step && deletes.length) await backUpAttachments(layer, deletes, this.#deletedFiles)
      if (!canSend()) throw new Error('')
      wasSent = true
      return stored
    }
    const options = { rollbackOnFailure: !isBatch, check }
    const request = layer.applyEdits(adds, updates, deletes, null, null, options)
    this.#onSend?.(request)
    try {
      const results = await request
      this.isOutcomeUnknown = false
      // An undo should also restore what others have stored.
      for (const graphic of deletes) {
        const { geometry, attributes } = this.#storedStates.get(graphic) ?? graphic
        Object.assign(graphic, { geometry, attributes: { ...graphic.attributes, ...attributes } })
      }
      const isSaved = (list: { success: boolean }[]) => (_: unknown, index: number) => !!list[index]?.success
      const operation = this.#extractSaved(
        adds.filter(isSaved(results.adds)),
        changes.filter(isSaved(results.updates)),
        deletes.filter(isSaved(results.deletes)),
      )
      const failure = findEditError(results)
      this.isRejected = !!failure
      return { operation, failure }
    } catch (error) {
      this.isRejected = Number((error as ServiceError).code) === 400
      if (wasSent) this.isOutcomeUnknown = isOutcomeUnknown(error)
      throw error
    }
  }

  /** Throws an error that asks the user what to do if someone else has changed what would be overwritten or deleted. */
  #checkConflicts(changes: PendingChange[], stored: Map<unknown, Graphic>): void {
    const { layer, deletes } = this
    const expectations = [
      ...changes.flatMap(({ expectation }) => expectation ?? []),
      ...deletes.map((graphic) => {
        const seen = this.#seenStates.get(graphic)!
        const expectation = toExpectation(layer, seen, seen.attributes[layer.objectIdField])
        return { ...expectation, lastSaved: withOwnChanges(this.#findGraphic(graphic), seen) }
      }),
    ]
    const names = listConflicts(layer, expectations, stored)
    if (!names.length) return
    const getStored = ({ attributes }: Graphic) => stored.get(attributes[layer.objectIdField])
    for (const change of changes) change.conflict = getStored(change.update) ?? null
    for (const graphic of deletes) this.#conflicts.set(graphic, getStored(graphic) ?? graphic)
    layer._updateSelected(stored.values())
    throw new Error(getConflictText(names, !this.changes.length))
  }

  /** The layer's own graphic for a feature, because `graphic` may be a form's copy. */
  #findGraphic(graphic: Graphic): Graphic {
    const { layer } = this
    return layer.getFeature(graphic.attributes[layer.objectIdField] as number) ?? graphic
  }

  /** The user has been told what others have stored in the meantime, and wants to overwrite it. */
  #overwriteConflicts(): void {
    for (const change of this.changes) change.overwriteConflict()
    for (const [graphic, newerState] of this.#conflicts) this.#seenStates.set(graphic, newerState)
    this.#conflicts.clear()
  }

  /**
   * Drops whatever a later edit overwrites or deletes. Cuts and merges can't be saved in part, so they are dropped
   * completely if the later edit conflicts with them.
   */
  removeOverwritten(later: PendingEdit, isNew: boolean): void {
    if (later.layer !== this.layer) return
    const { adds, changes, deletes } = this
    const idOf = ({ attributes }: Graphic) => attributes[this.layer.objectIdField]
    const deletedIds = new Set(later.deletes.map(idOf))
    const changedIds = new Set([...deletedIds, ...later.changes.map(({ update }) => idOf(update))])
    const remaining = deletes.filter((graphic) => !changedIds.has(idOf(graphic)))
    if (changes.length && (adds.length || deletes.length)) {
      const isReplaced = (change: PendingChange) =>
        deletedIds.has(idOf(change.update)) || later.changes.some((other) => change.overlaps(other))
      if (remaining.length < deletes.length || changes.some(isReplaced))
        this.adds = this.changes = this.deletes = []
      return
    }
    this.deletes = remaining
    for (const change of changes) for (const other of later.changes) change.removeOverwritten(other, isNew)
    this.#removeEmptyChanges()
  }

  /** Shows what the service has, after the user has given up the edit. */
  async reloadFeatures(): Promise<void> {
    const { layer } = this
    const selected = layer.getSelectedFeatures()
    const reselect = (features: Graphic[], method: number) => {
      const objectIds = features.map(({ attributes }) => attributes[layer.objectIdField] as number)
      return layer.selectFeatures({ objectIds }, method)
    }
    try {
      const found = selected.length ? await reselect(selected, FeatureLayer.SELECTION_ADD) : []
      // Remove features that someone else has deleted.
      if (found.length && found.length < selected.length) await reselect(found, FeatureLayer.SELECTION_NEW)
      else if (found.length < selected.length) layer.clearSelection()
    } catch (error) {
      console.error(error)
    }
    layer.refresh()
  }

  #removeEmptyChanges(): void {
    this.changes = this.changes.filter(({ isEmpty }) => !isEmpty)
  }

  /** Removes what was saved from the edit, and returns it as an operation that can be undone. */
  #extractSaved(adds: Graphic[], changes: PendingChange[], deletes: Graphic[]): FeatureOperation | undefined {
    const without = <T>(all: T[], removed: T[]) => all.filter((item) => !removed.includes(item))
    this.adds = without(this.adds, adds)
    this.changes = without(this.changes, changes)
    this.deletes = without(this.deletes, deletes)
    const [first] = adds
    if (first) {
      const objectId = Number(first.attributes[this.layer.objectIdField])
      for (const file of this.files.splice(0)) new Upload(file, { layer: this.layer, objectId })
    }
    const undoable = changes.filter(({ before }) => before)
    const states = undoable.map((change) => change.markSaved()!)
    if (!this.step) return
    const Operation = getOperationClass(undoable.length, adds.length, deletes.length)
    return (
      Operation &&
      new Operation({
        featureLayer: this.layer,
        addedGraphics: adds,
        deletedGraphics: deletes,
        deletedFiles: this.#deletedFiles,
        preUpdatedGraphics: undoable.map(({ before }) => before!),
        postUpdatedGraphics: undoable.map(({ feature }) => feature),
        postUpdatedStates: states,
        step: this.step,
      })
    )
  }
}

/** Asks whether to overwrite or delete what someone else has changed. */
export function getConflictText(names: string[], isDeletion: boolean): string {
  const { NLS_changedSince, NLS_deleteChanged } = jsapi.widgets.editor.saving
  return substitute({ names: names.join(', ') }, isDeletion ? NLS_deleteChanged : NLS_changedSince)
}

function getOperationClass(changed: number, added: number, deleted: number) {
  if (changed && added) return Cut
  if (changed && deleted) return Union
  if (added) return Add
  if (deleted) return Delete
  return changed ? Update : undefined
}
