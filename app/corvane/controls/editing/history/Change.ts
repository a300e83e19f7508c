import isSameShape from '../../../geometry/isSameShape'
import { fromJson } from '../../../geometry/jsonUtils'
import Graphic from '../../../graphic'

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

  undo(): void {
    this.#turn(this.#after, this.#before)
  }

  redo(): void {
    this.#turn(this.#before, this.#after)
  }

  #turn(from: Graphic, to: Graphic): void {
    const { feature } = this
    if (!isSameShape(from.geometry, to.geometry))
      feature.setGeometry(to.geometry && fromJson(structuredClone(to.geometry.toJson())))
    const names = Object.keys({ ...from.attributes, ...to.attributes })
    const changed = names.filter((name) => from.attributes[name] !== to.attributes[name])
    const values = Object.fromEntries(changed.map((name) => [name, to.attributes[name] ?? null]))
    feature.setAttributes({ ...feature.attributes, ...values })
  }
}

/** Of its place and its values alone. */
export function copyOf({ geometry, attributes }: Pick<Graphic, 'geometry' | 'attributes'>): Graphic {
  return new Graphic(structuredClone({ geometry: geometry?.toJson(), attributes }))
}
