import type Geometry from '../../../geometry/Geometry'
import type Graphic from '../../../graphic'
import type ServiceError from '../../../io/ServiceError'
import { substitute } from '../../../lang'
import FeatureLayer from '../../../layers/FeatureLayer'
import { isUnanswered } from '../../../layers/features/deliver'
import readStored from '../../../layers/features/readStored'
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
import PendingChange, { withOwnChanges } from './PendingChange'
import refusalIn from './refusalIn'

interface Outcome {
  /** What was saved, for the undo history. */
  operation?: FeatureOperation
  failure?: Error | null
}

/** How many features of a batch are sent in one request. */
export const portion = 300

/** The last request for each feature, from any tool. The next one waits for it, so that they arrive in order. */
const tries = new WeakMap<Graphic, Promise<Outcome>>()

/** A user's edit of one layer's features, until the service has saved it. */
export default class PendingEdit {
  readonly layer: FeatureLayer
  adds: Graphic[]
  changes: PendingChange[]
  deletes: Graphic[]
  /** Attachments for the first new feature. */
  files: KeptFile[]
  /** Whether a request got no response, but may have been saved. */
  isUnsure = false
  /** Whether the form or the service has rejected the edit, so that it has to be corrected first. */
  isRefused: boolean
  /** The features to delete, as the user has seen them. `#others` has newer states that the user was told about. */
  #seen: Map<Graphic, Graphic>
  #others = new Map<Graphic, Graphic>()
  /**
   * The last stored state of the features to delete, and their files. They have to outlast an attempt without a
   * response, which may have deleted the features.
   */
  #deleted = new Map<Graphic, Graphic>()
  #files: DeletedFiles = new Map()

  readonly isBatch: boolean
  readonly putRight: LayerEdit['putRight']
  readonly ended: LayerEdit['ended']
  readonly #sent: LayerEdit['sent']

  constructor(
    { layer, adds, updates, deletes, preUpdates, files, ...more }: LayerEdit & { layer: FeatureLayer },
    /** The same object for all edits that were made together. Without it, they don't enter the undo history. */
    private step?: object,
  ) {
    this.layer = layer
    this.adds = adds ?? []
    this.deletes = deletes ?? []
    this.files = files ?? []
    this.isBatch = !!more.isBatch
    this.isRefused = !!more.isUnready
    this.putRight = more.putRight
    this.ended = more.ended
    this.#sent = more.sent
    this.#seen = new Map(this.deletes.map((graphic) => [graphic, copyOf(graphic)]))
    this.changes = (updates ?? []).map(
      (graphic, index) => new PendingChange(layer, graphic, preUpdates?.[index], this.isBatch),
    )
    this.#tidy()
  }

  /** The features to delete, as the user has seen them. */
  get seenDeletes(): Graphic[] {
    return this.deletes.map((graphic) => this.#seen.get(graphic)!)
  }

  get isEmpty(): boolean {
    return !this.adds.length && !this.changes.length && !this.deletes.length
  }

  /** The shapes that would be lost if the user gave up the edit. */
  get shapes(): Geometry[] {
    return [...this.adds, ...this.changes.map(({ after }) => after)].flatMap(({ geometry }) => geometry ?? [])
  }

  /**
   * Sends the edit. What the service doesn't save stays here for the next attempt. `isAsked` means that the user
   * requested this and knows why it failed before. `maySend` tells at the last moment whether that is still allowed.
   */
  send(isAsked: boolean, maySend: () => boolean): Promise<Outcome> {
    const { changes, deletes } = this
    const features = [
      ...changes.map(({ feature }) => feature),
      ...deletes.map((graphic) => this.#ownOf(graphic)),
    ]
    const earlier = Promise.all(new Set(features.map((feature) => tries.get(feature))))
    const outcome = earlier.then(() => this.#send(isAsked, maySend))
    for (const feature of features) tries.set(feature, outcome)
    return outcome
  }

  async #send(isAsked: boolean, maySend: () => boolean): Promise<Outcome> {
    const { isBatch, changes: sent } = this
    const outcome: Outcome = {}
    try {
      if (isAsked) this.#replaceOthers()
      this.changes = sent.filter((change) => change.keepNews())
      const all = this.changes
      const size = isBatch ? portion : all.length || 1
      for (let start = 0; !this.isEmpty && (start === 0 || start < all.length); start += size) {
        const next = all.slice(start, start + size)
        // Check all features before the first portion, so that the user is asked only once.
        const results = await this.#deliver(next, maySend, start ? next : all)
        outcome.operation = results.operation
        outcome.failure ??= results.failure
      }
      return outcome
    } catch (error) {
      return { failure: error as Error }
    } finally {
      for (const change of sent) change.isOnWay = false
    }
  }

  /** Sends some changes, after checking whether someone else has changed the features in `looked`. */
  async #deliver(
    changes: PendingChange[],
    maySend: () => boolean,
    looked: PendingChange[],
  ): Promise<Outcome> {
    const { layer, adds, deletes, isBatch } = this
    const updates = changes.map(({ update }) => update)
    const idOf = ({ attributes }: Graphic) => attributes[layer.objectIdField] as number
    let hasLeft = false
    const check = async () => {
      hasLeft = false
      const objectIds = [...looked.map(({ update }) => update), ...deletes].map(idOf)
      const stored = await readStored(layer, { objectIds })
      for (const change of looked) change.fit(stored.get(idOf(change.update)) ?? change.update)
      for (const [index, { update }] of changes.entries()) updates[index]!.attributes = update.attributes
      this.#ask(looked, stored)
      for (const graphic of deletes) {
        const last = stored.get(idOf(graphic))
        if (last) this.#deleted.set(graphic, last)
      }
      if (this.step && deletes.length) await readFiles(layer, deletes, this.#files)
      if (!maySend()) throw new Error('')
      hasLeft = true
      return stored
    }
    const options = { rollbackOnFailure: !isBatch, check }
    const request = layer.applyEdits(adds, updates, deletes, null, null, options)
    this.#sent?.(request)
    try {
      const results = await request
      this.isUnsure = false
      // An undo should also restore what others have stored.
      for (const graphic of deletes) {
        const { geometry, attributes } = this.#deleted.get(graphic) ?? graphic
        Object.assign(graphic, { geometry, attributes: { ...graphic.attributes, ...attributes } })
      }
      const isSaved = (list: { success: boolean }[]) => (_: unknown, index: number) => !!list[index]?.success
      const operation = this.#take(
        adds.filter(isSaved(results.adds)),
        changes.filter(isSaved(results.updates)),
        deletes.filter(isSaved(results.deletes)),
      )
      const failure = refusalIn(results)
      this.isRefused = !!failure
      return { operation, failure }
    } catch (error) {
      this.isRefused = Number((error as ServiceError).code) === 400
      if (hasLeft) this.isUnsure = isUnanswered(error)
      throw error
    }
  }

  /** Throws an error that asks the user what to do if someone else has changed what would be overwritten or deleted. */
  #ask(changes: PendingChange[], stored: Map<unknown, Graphic>): void {
    const { layer, deletes } = this
    const expectations = [
      ...changes.flatMap(({ expectation }) => expectation ?? []),
      ...deletes.map((graphic) => {
        const seen = this.#seen.get(graphic)!
        const known = wholeOf(layer, seen, seen.attributes[layer.objectIdField])
        return { ...known, own: withOwnChanges(this.#ownOf(graphic), seen) }
      }),
    ]
    const names = changedSince(layer, expectations, stored)
    if (!names.length) return
    const othersOf = ({ attributes }: Graphic) => stored.get(attributes[layer.objectIdField])
    for (const change of changes) change.others = othersOf(change.update) ?? null
    for (const graphic of deletes) this.#others.set(graphic, othersOf(graphic) ?? graphic)
    layer._learn(stored.values())
    throw new Error(changedText(names, !this.changes.length))
  }

  /** The layer's own graphic for a feature, because `graphic` may be a form's copy. */
  #ownOf(graphic: Graphic): Graphic {
    const { layer } = this
    return layer.getFeature(graphic.attributes[layer.objectIdField] as number) ?? graphic
  }

  /** The user has been told what others have stored in the meantime, and wants to overwrite it. */
  #replaceOthers(): void {
    for (const change of this.changes) change.replaceOthers()
    for (const [graphic, others] of this.#others) this.#seen.set(graphic, others)
    this.#others.clear()
  }

  /**
   * Drops whatever a later edit overwrites or deletes. Cuts and merges can't be saved in part, so they are dropped
   * completely if the later edit conflicts with them.
   */
  giveWayTo(later: PendingEdit, isNew: boolean): void {
    if (later.layer !== this.layer) return
    const { adds, changes, deletes } = this
    const idOf = ({ attributes }: Graphic) => attributes[this.layer.objectIdField]
    const gone = new Set(later.deletes.map(idOf))
    const touched = new Set([...gone, ...later.changes.map(({ update }) => idOf(update))])
    const left = deletes.filter((graphic) => !touched.has(idOf(graphic)))
    if (changes.length && (adds.length || deletes.length)) {
      const isReplaced = (change: PendingChange) =>
        gone.has(idOf(change.update)) || later.changes.some((other) => change.overlaps(other))
      if (left.length < deletes.length || changes.some(isReplaced))
        this.adds = this.changes = this.deletes = []
      return
    }
    this.deletes = left
    for (const change of changes) for (const other of later.changes) change.giveWayTo(other, isNew)
    this.#tidy()
  }

  /** Shows what the service has, after the user has given up the edit. */
  async forget(): Promise<void> {
    const { layer } = this
    const selected = layer.getSelectedFeatures()
    const read = (features: Graphic[], method: number) => {
      const objectIds = features.map(({ attributes }) => attributes[layer.objectIdField] as number)
      return layer.selectFeatures({ objectIds }, method)
    }
    try {
      const found = selected.length ? await read(selected, FeatureLayer.SELECTION_ADD) : []
      // Remove features that someone else has deleted.
      if (found.length && found.length < selected.length) await read(found, FeatureLayer.SELECTION_NEW)
      else if (found.length < selected.length) layer.clearSelection()
    } catch (error) {
      console.error(error)
    }
    layer.refresh()
  }

  #tidy(): void {
    this.changes = this.changes.filter(({ isEmpty }) => !isEmpty)
  }

  /** Removes what was saved from the edit, and returns it as an operation that can be undone. */
  #take(adds: Graphic[], changes: PendingChange[], deletes: Graphic[]): FeatureOperation | undefined {
    const rest = <T>(all: T[], gone: T[]) => all.filter((one) => !gone.includes(one))
    this.adds = rest(this.adds, adds)
    this.changes = rest(this.changes, changes)
    this.deletes = rest(this.deletes, deletes)
    const [first] = adds
    if (first) {
      const objectId = Number(first.attributes[this.layer.objectIdField])
      for (const file of this.files.splice(0)) new Upload(file, { layer: this.layer, objectId })
    }
    const known = changes.filter(({ before }) => before)
    const states = known.map((change) => change.settle()!)
    if (!this.step) return
    const Operation = operationFor(known.length, adds.length, deletes.length)
    return (
      Operation &&
      new Operation({
        featureLayer: this.layer,
        addedGraphics: adds,
        deletedGraphics: deletes,
        deletedFiles: this.#files,
        preUpdatedGraphics: known.map(({ before }) => before!),
        postUpdatedGraphics: known.map(({ feature }) => feature),
        postUpdatedStates: states,
        step: this.step,
      })
    )
  }
}

/** Asks whether to overwrite or delete what someone else has changed. */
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
