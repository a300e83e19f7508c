import type Geometry from '../../../geometry/Geometry'
import { planarLength } from '../../../geometry/geometryEngine'
import Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import jsapi from '../../../nls/jsapi'

/** A feature as it was, with nothing but what is about to be replaced. */
export interface Expectation {
  before: Graphic
  /** What replaces it; who has put the same there is no other. */
  after?: Graphic
}

/** What a feature that is to be deleted was like. Of one that was added here, the service has filled in the rest. */
export function wholeOf(
  layer: FeatureLayer,
  { geometry, attributes }: Graphic,
  objectId: unknown,
  isAdded = false,
): Expectation {
  const named: Graphic['attributes'] = {}
  for (const { name, editable, defaultValue } of layer.fields) {
    const value = attributes[name] === undefined && isAdded ? (defaultValue ?? null) : attributes[name]
    if (editable && value !== undefined) named[name] = value
  }
  return { before: new Graphic(geometry, null, { ...named, [layer.objectIdField]: objectId }) }
}

/** Names what somebody else has changed by now of that which is about to be replaced. */
export default async function changedSince(
  layer: FeatureLayer,
  expectations: Expectation[],
): Promise<string[]> {
  const { objectIdField, isServed } = layer
  if (!isServed || !expectations.length) return []
  const objectIds = expectations.map(({ before }) => before.attributes[objectIdField] as number)
  const { features } = await layer.queryFeatures({ objectIds, outFields: ['*'] })
  const names = features.flatMap((now) => {
    const { before, after } = expectations[objectIds.indexOf(now.attributes[objectIdField] as number)]!
    const isOthers = <T>(isSame: (one: T, other: T) => boolean, read: (graphic: Graphic) => T) =>
      !isSame(read(now), read(before)) && !(after && isSame(read(now), read(after)))
    const fields = Object.keys(before.attributes)
      .filter((name) => isOthers(isSameValue, ({ attributes }) => attributes[name]))
      .map((name) => layer.getField(name)?.alias || name)
    const isMoved = before.geometry && isOthers(isNear, ({ geometry }) => geometry)
    return isMoved ? [...fields, jsapi.widgets.editor.saving.NLS_shape] : fields
  })
  return [...new Set(names)]
}

/** Services store numbers a little rounded, and an empty text may be none. */
function isSameValue(one: unknown, other: unknown): boolean {
  if (typeof one === 'number' && typeof other === 'number')
    return Math.abs(one - other) <= 1e-6 * Math.max(Math.abs(one), Math.abs(other))
  return (one || one === 0 ? one : null) === (other || other === 0 ? other : null)
}

/** Coordinates are rounded, too, and a service may begin a ring elsewhere. */
function isNear(one: Geometry | null, other: Geometry | null): boolean {
  const [a, b] = [one?.getExtent(), other?.getExtent()]
  if (!one || !other || !a || !b) return !a === !b
  const precision = a.spatialReference.isGeographic() ? 1e-7 : 0.02
  const isBeside = (['xmin', 'ymin', 'xmax', 'ymax'] as const).every(
    (side) => Math.abs(a[side] - b[side]) <= precision,
  )
  const corners = JSON.stringify(other.toJson()).split(',').length
  return isBeside && Math.abs(planarLength(one) - planarLength(other)) <= precision * corners
}
