import type Geometry from '../../../geometry/Geometry'
import { planarArea, planarLength } from '../../../geometry/geometryEngine'
import { normalize } from '../../../geometry/normalizeUtils'
import Polygon from '../../../geometry/Polygon'
import Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import isSameValue from '../../../layers/features/isSameValue'
import fieldText from '../../../layers/fieldText'
import jsapi from '../../../nls/jsapi'
import quote from '../../../unsaved/quote'

/** A feature as it was, with nothing but what is about to be replaced. */
export interface Expectation {
  before: Graphic
  /** What replaces it; who has put the same there is no other. */
  after?: Graphic
  /** As it was saved here last. */
  own?: Graphic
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

/**
 * Names what somebody else has changed by now of that which is about to be replaced; of one feature also what it is
 * now.
 */
export default function changedSince(
  layer: FeatureLayer,
  expectations: Expectation[],
  stored: Map<unknown, Graphic>,
): string[] {
  const names = expectations.flatMap(({ before, after, own }) => {
    const now = stored.get(before.attributes[layer.objectIdField])
    if (!now) return []
    const isOthers = <T>(isSame: (one: T, other: T) => boolean, read: (graphic: Graphic) => T) =>
      ![before, after, own].some((known) => known && isSame(read(now), read(known)))
    const fields = Object.keys(before.attributes)
      .filter((name) => isOthers(isSameValue, ({ attributes }) => attributes[name]))
      .map((name) => nameOf(layer, name, expectations.length > 1 ? null : now))
    const isMoved = before.geometry && isOthers(isNear, ({ geometry }) => geometry)
    return isMoved ? [...fields, jsapi.widgets.editor.saving.NLS_shape] : fields
  })
  return [...new Set(names)]
}

export function nameOf(layer: FeatureLayer, field: string, now: Graphic | null, write = quote): string {
  const name = layer.getField(field)?.alias || field
  const value = now ? fieldText(now.attributes, field, layer) : ''
  return value ? `${name} (${write(value)})` : name
}

/**
 * Coordinates are rounded, too, and a service may begin a ring elsewhere: each corner has to be in the other shape. One
 * that it had to mend, since it crossed itself, has other corners; it is as long and as large as it was.
 */
function isNear(first: Geometry | null, second: Geometry | null): boolean {
  if (!first || !second) return !first === !second
  // What was moved beyond the date line is stored on its other side.
  const [one, other] = [normalize(first), normalize(second)]
  const precision = one.spatialReference.isGeographic() ? 1e-7 : 0.02
  const [a, b] = [one, other].map(cornersOf) as [Pair[], Pair[]]
  return (hasAll(a, b, precision) && hasAll(b, a, precision)) || isAsLarge(one, other, precision)
}

function isAsLarge(one: Geometry, other: Geometry, precision: number): boolean {
  if (!(one instanceof Polygon) || !(other instanceof Polygon)) return false
  const [a, b] = [one, other].map((shape) => {
    const { xmin = 0, ymin = 0, xmax = 0, ymax = 0 } = shape.getExtent() ?? {}
    const length = planarLength(shape)
    return [xmin, ymin, xmax, ymax, length, planarArea(shape) / (length || 1)]
  }) as [number[], number[]]
  return a.every((size, index) => Math.abs(size - b[index]!) <= 2 * precision)
}

type Pair = [x: number, y: number]

function cornersOf(geometry: Geometry): Pair[] {
  const { x, y, points, paths, rings } = geometry.toJson() as {
    x?: number
    y?: number
    points?: Pair[]
    paths?: Pair[][]
    rings?: Pair[][]
  }
  return points ?? (paths ?? rings)?.flat() ?? [[Number(x), Number(y)]]
}

function hasAll(corners: Pair[], wanted: Pair[], precision: number): boolean {
  const cellOf = (value: number) => Math.round(value / precision)
  const cells = new Set(corners.map(([x, y]) => `${cellOf(x)} ${cellOf(y)}`))
  const beside = [-1, 0, 1]
  return wanted.every(([x, y]) =>
    beside.some((dx) => beside.some((dy) => cells.has(`${cellOf(x) + dx} ${cellOf(y) + dy}`))),
  )
}
