import isSameShape from '../../../geometry/isSameShape'
import Graphic from '../../../graphic'
import type { Expectation } from '../saving/changedSince'

/** What an edit changed in one feature. Whatever it left alone stays as it is, also its ids. */
export default class Change {
  #before: Graphic
  #after: Graphic

  /** `after` is how the edit left the feature; without it, how it is now. */
  constructor(
    readonly feature: Graphic,
    before: Graphic,
    after = feature,
  ) {
    this.#before = copyOf(before)
    this.#after = copyOf(after)
  }

  /** What undoing it sends, or doing it again, and what that replaces. */
  turnTo(isDone: boolean, objectIdField: string): Expectation & { after: Graphic } {
    const [from, to] = isDone ? [this.#before, this.#after] : [this.#after, this.#before]
    const names = Object.keys({ ...from.attributes, ...to.attributes }).filter(
      (name) => from.attributes[name] !== to.attributes[name],
    )
    const isReshaped = !isSameShape(from.geometry, to.geometry)
    const part = ({ geometry, attributes }: Graphic) => {
      const values = Object.fromEntries(names.map((name) => [name, attributes[name] ?? null]))
      return copyOf({
        geometry: isReshaped ? geometry : null,
        // A feature that was deleted and brought back has another id by now.
        attributes: { ...values, [objectIdField]: this.feature.attributes[objectIdField] },
      })
    }
    return { before: part(from), after: part(to) }
  }
}

/** Of its place and its values alone. */
export function copyOf({ geometry, attributes }: Pick<Graphic, 'geometry' | 'attributes'>): Graphic {
  return new Graphic(structuredClone({ geometry: geometry?.toJson(), attributes }))
}
