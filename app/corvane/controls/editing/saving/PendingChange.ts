import isSameShape from '../../../geometry/isSameShape'
import Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import fitKind from '../../../layers/features/fitKind'
import { changedValues } from '../../../layers/features/Selection'
import { userAt } from '../../../unsaved/whoIsHere'
import { copyOf } from '../history/Change'
import type { Expectation } from './changedSince'

/** The last saved state of features, because layers know it only while they are selected. */
const lastSaved = new WeakMap<Graphic, Graphic>()
/** Who was signed in when each state in `lastSaved` was saved. */
const savers = new WeakMap<Graphic, string>()
/** The latest change to each feature. */
const lastHandedIn = new WeakMap<Graphic, PendingChange>()

/** The state that the user has seen, with what they have saved on this page since. */
export function withOwnChanges(feature: Graphic, seen: Graphic): Graphic {
  const saved = lastSaved.get(feature)
  return saved && savers.get(saved) === userAt('') ? merged(seen, saved) : seen
}

/** A user's change to one feature, until the service has saved it. */
export default class PendingChange {
  readonly feature: Graphic
  /** Only what is new, so that it doesn't overwrite other changes that someone makes in the meantime. */
  after: Graphic
  before: Graphic | null
  /** What someone else has stored in the meantime. The user has been told about it. */
  others: Graphic | null = null
  /** Whether the service hasn't responded yet. */
  isOnWay = true
  /** The last saved state when the user made the change. */
  #known: Graphic | undefined
  /** What the user saw before the change. */
  #seen: Graphic | null
  /** The feature's state once the change is saved. */
  #left: Graphic

  constructor(
    private layer: FeatureLayer,
    changed: Graphic,
    before?: Graphic,
    /** Sends all values, even those that may be stored already. */
    private isWhole = false,
  ) {
    const { objectIdField } = layer
    const feature = layer.getFeature(changed.attributes[objectIdField] as number) ?? changed
    const last = lastHandedIn.get(feature)
    const saved = layer.getSavedState(feature)
    const known = before ?? (last?.isOnWay ? last.#left : (saved ?? lastSaved.get(feature)))
    const { geometry, attributes } = copyOf(changed)
    const names = known && !isWhole ? changedValues(layer, known, changed) : Object.keys(attributes)
    const isReshaped = !!geometry && !isSameShape(geometry, known?.geometry)
    this.feature = feature
    this.#known = lastSaved.get(feature)
    this.before = before ?? saved
    this.after = new Graphic(isReshaped ? geometry : null, null, only(names, attributes))
    this.#seen = known ? new Graphic(known.geometry, null, { ...known.attributes }) : null
    this.fit(known ?? feature)
    this.#left = merged(known, this.after)
    lastHandedIn.set(feature, this)
  }

  /** If the feature's type changes, also resets the values in `there` that the new type doesn't allow. */
  fit(there: Graphic): void {
    const { layer, after, before } = this
    const kindOf = ({ attributes }: Graphic) => attributes[layer.typeIdField ?? '']
    if (kindOf(after) === undefined || kindOf(after) === kindOf(there)) return
    const fitted = fitKind(layer, { ...there.attributes, ...after.attributes })
    Object.assign(after.attributes, fitted)
    // Remember the old values, so that an undo restores them even if the page didn't know them.
    const lost = new Graphic(null, null, only(Object.keys(fitted), there.attributes))
    if (before) this.before = merged(lost, before)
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
    if (!this.#seen) return null
    const { objectIdField } = this.layer
    const { geometry, attributes } = this.#seen
    const values = { ...only(this.#names, attributes), [objectIdField]: update.attributes[objectIdField] }
    const before = new Graphic(after.geometry && geometry, null, values)
    return { before, after: update, own: withOwnChanges(this.feature, this.#seen) }
  }

  /** The user has been told what someone else has stored in the meantime, and wants to overwrite it. */
  replaceOthers(): void {
    if (!this.others) return
    this.#seen = this.others
    this.before = merged(this.before, this.others)
    this.others = null
  }

  /** Keeps only what differs from the saved state by now. Returns false if there is nothing left to save. */
  keepNews(): boolean {
    const { layer, feature, after } = this
    const last = lastSaved.get(feature)
    const before = layer.getSavedState(feature) ?? (last === this.#known ? this.before : last)
    if (!before) return true
    const names = this.isWhole ? Object.keys(after.attributes) : changedValues(layer, before, after)
    const isReshaped = !!after.geometry && !isSameShape(after.geometry, before.geometry)
    this.before = before
    this.after = new Graphic(isReshaped ? after.geometry : null, null, only(names, after.attributes))
    return !this.isEmpty
  }

  /** Whether another change in the same layer applies to the same feature. */
  #isOfSame({ feature }: PendingChange): boolean {
    const { objectIdField } = this.layer
    return feature.attributes[objectIdField] === this.feature.attributes[objectIdField]
  }

  /** Whether another change overwrites a part of this one. */
  overlaps(other: PendingChange): boolean {
    const isReshaped = !!this.after.geometry && !!other.after.geometry
    return this.#isOfSame(other) && (isReshaped || this.#names.some((name) => name in other.after.attributes))
  }

  /**
   * Drops whatever a later change to the same feature overwrites. `isNew` means that the user has just made that one.
   */
  giveWayTo(later: PendingChange, isNew: boolean): void {
    if (!this.#isOfSame(later)) return
    const names = this.#names.filter((name) => name in later.after.attributes)
    const isReshaped = !!this.after.geometry && !!later.after.geometry
    // The later change started from values that were never saved, so it actually replaces the ones before them.
    const seen = (isNew && this.others) || this.#seen
    if (later.#seen && seen) {
      Object.assign(later.#seen.attributes, only(names, seen.attributes))
      if (isReshaped) later.#seen.geometry = seen.geometry
    }
    const rest = this.#names.filter((name) => !names.includes(name))
    this.after = new Graphic(isReshaped ? null : this.after.geometry, null, only(rest, this.after.attributes))
  }

  /** Call this once the change is saved. Returns the stored state, or null if the state before isn't known. */
  settle(): Graphic | null {
    const { feature, before, after } = this
    if (!before) return null
    const stored = merged(before, after)
    lastSaved.set(feature, stored)
    savers.set(stored, userAt(''))
    return stored
  }

  get #names(): string[] {
    return Object.keys(this.after.attributes).filter((name) => name !== this.layer.objectIdField)
  }
}

/** Leaves out unknown values, so that they aren't compared. */
function only(names: string[], attributes: Graphic['attributes']): Graphic['attributes'] {
  const known = names.filter((name) => attributes[name] !== undefined)
  return Object.fromEntries(known.map((name) => [name, attributes[name]]))
}

function merged(before: Graphic | null | undefined, { geometry, attributes }: Graphic): Graphic {
  return new Graphic(geometry ?? before?.geometry, null, { ...before?.attributes, ...attributes })
}
