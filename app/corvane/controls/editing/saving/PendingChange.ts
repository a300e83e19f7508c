import isSameShape from '../../../geometry/isSameShape'
import Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import fitKind from '../../../layers/features/fitKind'
import { changedValues } from '../../../layers/features/Selection'
import { userAt } from '../../../unsaved/whoIsHere'
import { copyOf } from '../history/Change'
import type { Expectation } from './changedSince'

/** How features were saved last, for those that aren't selected any more when their next change is saved. */
const lastSaved = new WeakMap<Graphic, Graphic>()
/** Who was signed in when that was saved. */
const savers = new WeakMap<Graphic, string>()
/** The last change of each feature that was handed in. */
const lastHandedIn = new WeakMap<Graphic, PendingChange>()

/** A feature that somebody knows as `seen`, with what they have saved here since. */
export function withOwnChanges(feature: Graphic, seen: Graphic): Graphic {
  const saved = lastSaved.get(feature)
  return saved && savers.get(saved) === userAt('') ? merged(seen, saved) : seen
}

/** What somebody changed in one feature, until the service has it. */
export default class PendingChange {
  readonly feature: Graphic
  /** What is new, and nothing else: what others change meanwhile stays. */
  after: Graphic
  before: Graphic | null
  /** What somebody else has stored meanwhile, of which the user was told. */
  others: Graphic | null = null
  /** The service hasn't answered yet. */
  isOnWay = true
  /** What was saved of it last when the edit was made. */
  #known: Graphic | undefined
  /** What stood there for whoever made the change. */
  #seen: Graphic | null
  /** How the feature is once this is saved. */
  #left: Graphic

  constructor(
    private layer: FeatureLayer,
    changed: Graphic,
    before?: Graphic,
    /** It is sent as it is, though some of it may stand there already. */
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

  /** A feature that becomes another kind loses what this one forbids, of all that is `there`. */
  fit(there: Graphic): void {
    const { layer, after, before } = this
    const kindOf = ({ attributes }: Graphic) => attributes[layer.typeIdField ?? '']
    if (kindOf(after) === undefined || kindOf(after) === kindOf(there)) return
    const fitted = fitKind(layer, { ...there.attributes, ...after.attributes })
    Object.assign(after.attributes, fitted)
    // Undone, it comes back, also where the page doesn't know of it.
    const lost = new Graphic(null, null, only(Object.keys(fitted), there.attributes))
    if (before) this.before = merged(lost, before)
  }

  get isEmpty(): boolean {
    return !this.after.geometry && !this.#names.length
  }

  /** What the service is sent. A feature that was deleted and brought back has another id by now. */
  get update(): Graphic {
    const { objectIdField } = this.layer
    const { geometry, attributes } = this.after
    return new Graphic(geometry, null, {
      ...attributes,
      [objectIdField]: this.feature.attributes[objectIdField],
    })
  }

  /** What it is meant to replace; null when that isn't known. */
  get expectation(): Expectation | null {
    const { update, after } = this
    if (!this.#seen) return null
    const { objectIdField } = this.layer
    const { geometry, attributes } = this.#seen
    const values = { ...only(this.#names, attributes), [objectIdField]: update.attributes[objectIdField] }
    const before = new Graphic(after.geometry && geometry, null, values)
    return { before, after: update, own: withOwnChanges(this.feature, this.#seen) }
  }

  /** The user was told of what somebody else has stored meanwhile, and wants it replaced. */
  replaceOthers(): void {
    if (!this.others) return
    this.#seen = this.others
    this.before = merged(this.before, this.others)
    this.others = null
  }

  /** Looks at what is saved by now; false when there is nothing left to save. */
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

  /** Whether a change of the same layer is one of the same feature. */
  #isOfSame({ feature }: PendingChange): boolean {
    const { objectIdField } = this.layer
    return feature.attributes[objectIdField] === this.feature.attributes[objectIdField]
  }

  /** Whether the other one replaces something of it. */
  overlaps(other: PendingChange): boolean {
    const isReshaped = !!this.after.geometry && !!other.after.geometry
    return this.#isOfSame(other) && (isReshaped || this.#names.some((name) => name in other.after.attributes))
  }

  /** Leaves to a later change of the same feature what that one changes, too; `isNew`: the user makes it just now. */
  giveWayTo(later: PendingChange, isNew: boolean): void {
    if (!this.#isOfSame(later)) return
    const names = this.#names.filter((name) => name in later.after.attributes)
    const isReshaped = !!this.after.geometry && !!later.after.geometry
    // That one stands on what was never saved.
    const seen = (isNew && this.others) || this.#seen
    if (later.#seen && seen) {
      Object.assign(later.#seen.attributes, only(names, seen.attributes))
      if (isReshaped) later.#seen.geometry = seen.geometry
    }
    const rest = this.#names.filter((name) => !names.includes(name))
    this.after = new Graphic(isReshaped ? null : this.after.geometry, null, only(rest, this.after.attributes))
  }

  /** The service has it: answers how the feature is stored now, null when it isn't known how it was before. */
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

/** What isn't known isn't compared either. */
function only(names: string[], attributes: Graphic['attributes']): Graphic['attributes'] {
  const known = names.filter((name) => attributes[name] !== undefined)
  return Object.fromEntries(known.map((name) => [name, attributes[name]]))
}

function merged(before: Graphic | null | undefined, { geometry, attributes }: Graphic): Graphic {
  return new Graphic(geometry ?? before?.geometry, null, { ...before?.attributes, ...attributes })
}
