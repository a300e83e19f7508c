import isSameShape from '../../../geometry/isSameShape'
import Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import adaptToType from '../../../layers/features/adaptToType'
import { getChangedFields } from '../../../layers/features/Selection'
import { getSignedInUser } from '../../../unsaved/signedInUsers'
import { copyOf } from '../history/Change'
import type { Expectation } from './listConflicts'

/** The last saved state of features, because layers know it only while they are selected. */
const lastSaved = new WeakMap<Graphic, Graphic>()
/** Who was signed in when each state in `lastSaved` was saved. */
const savedBy = new WeakMap<Graphic, string>()
const latestChanges = new WeakMap<Graphic, PendingChange>()

/** The state that the user has seen, with what they have saved on this page since. */
export function withOwnChanges(feature: Graphic, seen: Graphic): Graphic {
  const saved = lastSaved.get(feature)
  return saved && savedBy.get(saved) === getSignedInUser('') ? merge(seen, saved) : seen
}

/** A user's change to one feature, until the service has saved it. */
export default class PendingChange {
  readonly feature: Graphic
  /** Only what is new, so that it doesn't overwrite other changes that someone makes in the meantime. */
  after: Graphic
  before: Graphic | null
  /** What someone else has stored in the meantime. The user has been told about it. */
  conflict: Graphic | null = null
  /** Whether the service hasn't responded yet. */
  isPending = true
  /** The last saved state when the user made the change. */
  #savedBefore: Graphic | undefined
  /** What the user saw before the change. */
  #seenState: Graphic | null
  /** The feature's state once the change is saved. */
  #result: Graphic

  constructor(
    private layer: FeatureLayer,
    changed: Graphic,
    before?: Graphic,
    /** Sends all values, even those that may be stored already. */
    private sendsAllValues = false,
  ) {
    const { objectIdField } = layer
    const feature = layer.getFeature(changed.attributes[objectIdField] as number) ?? changed
    const lastChange = latestChanges.get(feature)
    const saved = layer.getSavedState(feature)
    const baseline =
      before ?? (lastChange?.isPending ? lastChange.#result : (saved ?? lastSaved.get(feature)))
    const { geometry, attributes } = copyOf(changed)
    const names =
      baseline && !sendsAllValues ? getChangedFields(layer, baseline, changed) : Object.keys(attributes)
    const isReshaped = !!geometry && !isSameShape(geometry, baseline?.geometry)
    this.feature = feature
    this.#savedBefore = lastSaved.get(feature)
    this.before = before ?? saved
    this.after = new Graphic(isReshaped ? geometry : null, null, pick(names, attributes))
    this.#seenState = baseline ? new Graphic(baseline.geometry, null, { ...baseline.attributes }) : null
    this.resetInvalidValues(baseline ?? feature)
    this.#result = merge(baseline, this.after)
    latestChanges.set(feature, this)
  }

  /** If the feature's type changes, also resets the values in `current` that the new type doesn't allow. */
  resetInvalidValues(current: Graphic): void {
    const { layer, after, before } = this
    const getTypeId = ({ attributes }: Graphic) => attributes[layer.typeIdField ?? '']
    if (getTypeId(after) === undefined || getTypeId(after) === getTypeId(current)) return
    const resetValues = adaptToType(layer, { ...current.attributes, ...after.attributes })
    Object.assign(after.attributes, resetValues)
    // Remember the old values, so that an undo restores them even if the page didn't know them.
    const oldValues = new Graphic(null, null, pick(Object.keys(resetValues), current.attributes))
    if (before) this.before = merge(oldValues, before)
  }

  get isEmpty(): boolean {
    return !this.after.geometry && !this.#names.length
  }

  /** What to send to the service. If the feature was deleted and restored, it may have a new ID. */
  get update(): Graphic {
    const { objectIdField } = this.layer
    const { geometry, attributes } = this.after
    return new Graphic(geometry, null, {
      ...attributes,
      [objectIdField]: this.feature.attributes[objectIdField],
    })
  }

  /** What the change is meant to replace. Null if that isn't known. */
  get expectation(): Expectation | null {
    const { update, after } = this
    if (!this.#seenState) return null
    const { objectIdField } = this.layer
    const { geometry, attributes } = this.#seenState
    const values = { ...pick(this.#names, attributes), [objectIdField]: update.attributes[objectIdField] }
    const before = new Graphic(after.geometry && geometry, null, values)
    return { before, after: update, lastSaved: withOwnChanges(this.feature, this.#seenState) }
  }

  /** The user has been told what someone else has stored in the meantime, and wants to overwrite it. */
  overwriteConflict(): void {
    if (!this.conflict) return
    this.#seenState = this.conflict
    this.before = merge(this.before, this.conflict)
    this.conflict = null
  }

  /** Keeps only what differs from the saved state by now. Returns false if there is nothing left to save. */
  keepChanged(): boolean {
    const { layer, feature, after } = this
    const lastState = lastSaved.get(feature)
    const before = layer.getSavedState(feature) ?? (lastState === this.#savedBefore ? this.before : lastState)
    if (!before) return true
    const names = this.sendsAllValues ? Object.keys(after.attributes) : getChangedFields(layer, before, after)
    const isReshaped = !!after.geometry && !isSameShape(after.geometry, before.geometry)
    this.before = before
    this.after = new Graphic(isReshaped ? after.geometry : null, null, pick(names, after.attributes))
    return !this.isEmpty
  }

  /** Whether another change in the same layer applies to the same feature. */
  #isSameFeature({ feature }: PendingChange): boolean {
    const { objectIdField } = this.layer
    return feature.attributes[objectIdField] === this.feature.attributes[objectIdField]
  }

  /** Whether another change overwrites a part of this one. */
  overlaps(other: PendingChange): boolean {
    const isReshaped = !!this.after.geometry && !!other.after.geometry
    return (
      this.#isSameFeature(other) && (isReshaped || this.#names.some((name) => name in other.after.attributes))
    )
  }

  /**
   * Drops whatever a later change to the same feature overwrites. `isNew` means that the user has just made that one.
   */
  removeOverwritten(later: PendingChange, isNew: boolean): void {
    if (!this.#isSameFeature(later)) return
    const names = this.#names.filter((name) => name in later.after.attributes)
    const isReshaped = !!this.after.geometry && !!later.after.geometry
    // The later change started from values that were never saved, so it actually replaces the ones before them.
    const seen = (isNew && this.conflict) || this.#seenState
    if (later.#seenState && seen) {
      Object.assign(later.#seenState.attributes, pick(names, seen.attributes))
      if (isReshaped) later.#seenState.geometry = seen.geometry
    }
    const remaining = this.#names.filter((name) => !names.includes(name))
    this.after = new Graphic(
      isReshaped ? null : this.after.geometry,
      null,
      pick(remaining, this.after.attributes),
    )
  }

  /** Call this once the change is saved. Returns the stored state, or null if the state before isn't known. */
  markSaved(): Graphic | null {
    const { feature, before, after } = this
    if (!before) return null
    const stored = merge(before, after)
    lastSaved.set(feature, stored)
    savedBy.set(stored, getSignedInUser(''))
    return stored
  }

  get #names(): string[] {
    return Object.keys(this.after.attributes).filter((name) => name !== this.layer.objectIdField)
  }
}

/** Leaves out unknown values, so that they aren't compared. */
function pick(names: string[], attributes: Graphic['attributes']): Graphic['attributes'] {
  const knownNames = names.filter((name) => attributes[name] !== undefined)
  return Object.fromEntries(knownNames.map((name) => [name, attributes[name]]))
}

function merge(before: Graphic | null | undefined, { geometry, attributes }: Graphic): Graphic {
  return new Graphic(geometry ?? before?.geometry, null, { ...before?.attributes, ...attributes })
}
