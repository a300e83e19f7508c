import isSameShape from '../../../geometry/isSameShape'
import Graphic from '../../../graphic'
import type { Expectation } from '../saving/listConflicts'

/** What an edit changed in one feature. Undo and redo leave everything else alone, including the feature's IDs. */
export default class Change {
  #before: Graphic
  #after: Graphic

  /** `after` is the feature's state right after the edit. Defaults to its current state. */
  constructor(
    readonly feature: Graphic,
    before: Graphic,
    after = feature,
  ) {
    this.#before = copyOf(before)
    this.#after = copyOf(after)
  }

  /** The values and shape to send for an undo or redo (`after`), and those that they replace (`before`). */
  getDifference(isRedo: boolean, objectIdField: string): Expectation & { after: Graphic } {
    const [from, to] = isRedo ? [this.#before, this.#after] : [this.#after, this.#before]
    const names = Object.keys({ ...from.attributes, ...to.attributes }).filter(
      (name) => from.attributes[name] !== to.attributes[name],
    )
    const isReshaped = !isSameShape(from.geometry, to.geometry)
    const pickChanged = ({ geometry, attributes }: Graphic) => {
      const values = Object.fromEntries(names.map((name) => [name, attributes[name] ?? null]))
      return copyOf({
        geometry: isReshaped ? geometry : null,
        // If the feature was deleted and restored, it may have a new ID.
        attributes: { ...values, [objectIdField]: this.feature.attributes[objectIdField] },
      })
    }
    return { before: pickChanged(from), after: pickChanged(to) }
  }
}

/** Copies only the geometry and the attributes. */
export function copyOf({ geometry, attributes }: Pick<Graphic, 'geometry' | 'attributes'>): Graphic {
  return new Graphic(structuredClone({ geometry: geometry?.toJson(), attributes }))
}
