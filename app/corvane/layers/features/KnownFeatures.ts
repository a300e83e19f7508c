import { featureGeometry } from '../../geometry/jsonUtils'
import Graphic, { type Attributes } from '../../graphic'
import SpatialReference from '../../SpatialReference'
import type { FoundFeatures } from '../../tasks/FeatureSet'

type FeatureJSON = FoundFeatures['features'][number]

/**
 * One graphic for each object id, also when the feature is read again, so that selections, symbols and pop-ups
 * keep theirs.
 */
export default class KnownFeatures {
  #byId = new Map<string, Graphic>()

  constructor(private idField: () => string) {}

  get size(): number {
    return this.#byId.size
  }

  get(id: unknown): Graphic | undefined {
    return this.#byId.get(String(id))
  }

  set(graphic: Graphic): void {
    this.#byId.set(this.idOf(graphic), graphic)
  }

  delete(id: unknown): void {
    this.#byId.delete(String(id))
  }

  idOf({ attributes }: { attributes?: Attributes | null }): string {
    return String(attributes?.[this.idField()])
  }

  /** The graphics of an answer; those that `isHeld` names stay as they are. */
  take({ features, spatialReference }: FoundFeatures, isHeld: (graphic: Graphic) => boolean): Graphic[] {
    const reference = spatialReference ? new SpatialReference(spatialReference) : null
    return features.map((feature) => {
      const known = this.get(this.idOf(feature))
      if (known) {
        if (!isHeld(known)) renew(known, feature, reference)
        return known
      }
      const graphic = new Graphic(featureGeometry(feature.geometry, reference), null, feature.attributes)
      this.set(graphic)
      return graphic
    })
  }

  /** Forgets those that aren't wanted any more. */
  keep(isWanted: (id: string, graphic: Graphic) => boolean): void {
    for (const [id, graphic] of this.#byId) if (!isWanted(id, graphic)) this.#byId.delete(id)
  }
}

/** Puts what was read into a graphic that is there already, and has it drawn anew only where that shows. */
export function renew(
  graphic: Graphic,
  { geometry, attributes }: FeatureJSON,
  reference: SpatialReference | null,
): void {
  const values = attributes ?? {}
  if (Object.keys(values).some((name) => values[name] !== graphic.attributes[name]))
    graphic.setAttributes({ ...graphic.attributes, ...values })
  if (geometry === undefined) return
  const shape = featureGeometry(geometry, reference)
  if (JSON.stringify(shape) !== JSON.stringify(graphic.geometry)) graphic.setGeometry(shape)
}
