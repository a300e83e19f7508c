import isSameShape from '../../../geometry/isSameShape'
import Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import { changedValues } from '../../../layers/features/Selection'
import { copyOf } from '../history/Change'

/** How features were saved last, for those that aren't selected any more when their next change is saved. */
const lastSaved = new WeakMap<Graphic, Graphic>()

/** What somebody changed in one feature, until the service has it. */
export default class PendingChange {
  readonly feature: Graphic
  /** How the edit leaves it: it may be changed further before it is saved. */
  after: Graphic
  before: Graphic | null
  /** What was saved of it last when the edit was made. */
  #known: Graphic | undefined

  constructor(
    private layer: FeatureLayer,
    changed: Graphic,
    before?: Graphic,
  ) {
    this.feature = layer.getFeature(changed.attributes[layer.objectIdField] as number) ?? changed
    this.after = copyOf(changed)
    this.before = before ?? layer.getSavedState(this.feature)
    this.#known = lastSaved.get(this.feature)
  }

  /** Leaves only what is new, so that what others have changed meanwhile stays; false when nothing is. */
  keepNews(): boolean {
    const { layer, feature, after } = this
    const last = lastSaved.get(feature)
    const before = layer.getSavedState(feature) ?? (last === this.#known ? this.before : last)
    if (!before) return true
    const names = changedValues(layer, before, after)
    const hasShape = !!after.geometry && !isSameShape(after.geometry, before.geometry)
    // The kind of a feature says which values it may have.
    const kept = [layer.objectIdField, layer.typeIdField].filter((name) => name != null)
    const values = { ...after.attributes, [layer.objectIdField]: feature.attributes[layer.objectIdField] }
    const attributes = Object.fromEntries(
      [...kept, ...names].map((name) => [name, values[name] ?? before.attributes[name]]),
    )
    this.before = before
    this.after = new Graphic(hasShape ? after.geometry : null, null, attributes)
    return hasShape || names.length > 0
  }

  /** The service has it: answers how the feature is stored now, null when it isn't known how it was before. */
  settle(): Graphic | null {
    const { feature, before, after } = this
    if (!before) return null
    const geometry = after.geometry ?? before.geometry
    const stored = new Graphic(geometry, null, { ...before.attributes, ...after.attributes })
    lastSaved.set(feature, stored)
    return stored
  }
}
