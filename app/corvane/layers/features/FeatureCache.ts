import { featureGeometry } from '../../geometry/jsonUtils'
import Graphic, { type Attributes } from '../../graphic'
import SpatialReference from '../../SpatialReference'
import type { FoundFeatures } from '../../tasks/FeatureSet'

type FeatureJSON = FoundFeatures['features'][number]

/** Keeps one graphic per object ID when features are read again, so that selections, symbols, and pop-ups stay. */
export default class FeatureCache {
  #byId = new Map<string, Graphic>()

  constructor(private getIdField: () => string) {}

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
    return String(attributes?.[this.getIdField()])
  }

  /**
   * Returns the graphics for the features in a response. Those that exist already are updated, except where
   * `isProtected` returns true.
   */
  update(
    { features, spatialReference }: FoundFeatures,
    isProtected: (graphic: Graphic) => boolean,
  ): Graphic[] {
    const reference = spatialReference ? new SpatialReference(spatialReference) : null
    return features.map((feature) => {
      const existing = this.get(this.idOf(feature))
      if (existing) {
        if (!isProtected(existing)) updateGraphic(existing, feature, reference)
        return existing
      }
      const graphic = new Graphic(featureGeometry(feature.geometry, reference), null, feature.attributes)
      this.set(graphic)
      return graphic
    })
  }

  /** Forgets all graphics except those that are still wanted. */
  retain(isWanted: (id: string, graphic: Graphic) => boolean): void {
    for (const [id, graphic] of this.#byId) if (!isWanted(id, graphic)) this.#byId.delete(id)
  }
}

/** Updates an existing graphic with what was read, and redraws it only if something has changed. */
export function updateGraphic(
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
