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

/** What an edit expects to replace: `before` has only the values and the shape that will be overwritten. */
export interface Expectation {
  before: Graphic
  /** The new state. If someone else has stored the same, that isn't a conflict. */
  after?: Graphic
  /** The state that was last saved on this page. */
  lastSaved?: Graphic
}

/** What the user expects to delete. If the feature was added here, the service has filled in the default values. */
export function toExpectation(
  layer: FeatureLayer,
  { geometry, attributes }: Graphic,
  objectId: unknown,
  isAdded = false,
): Expectation {
  const values: Graphic['attributes'] = {}
  for (const { name, editable, defaultValue } of layer.fields) {
    const value = attributes[name] === undefined && isAdded ? (defaultValue ?? null) : attributes[name]
    if (editable && value !== undefined) values[name] = value
  }
  return { before: new Graphic(geometry, null, { ...values, [layer.objectIdField]: objectId }) }
}

/**
 * Lists what someone else has changed in the values and shapes that will be overwritten. For a single feature, includes
 * the current values.
 */
export default function listConflicts(
  layer: FeatureLayer,
  expectations: Expectation[],
  stored: Map<unknown, Graphic>,
): string[] {
  const names = expectations.flatMap(({ before, after, lastSaved }) => {
    const current = stored.get(before.attributes[layer.objectIdField])
    if (!current) return []
    const isConflict = <T>(isSame: (one: T, other: T) => boolean, getValue: (graphic: Graphic) => T) =>
      ![before, after, lastSaved].some(
        (expected) => expected && isSame(getValue(current), getValue(expected)),
      )
    const fields = Object.keys(before.attributes)
      .filter((name) => isConflict(isSameValue, ({ attributes }) => attributes[name]))
      .map((name) => describeField(layer, name, expectations.length > 1 ? null : current))
    const isReshaped = before.geometry && isConflict(isSimilarShape, ({ geometry }) => geometry)
    return isReshaped ? [...fields, jsapi.widgets.editor.saving.NLS_shape] : fields
  })
  return [...new Set(names)]
}

export function describeField(
  layer: FeatureLayer,
  field: string,
  feature: Graphic | null,
  format = quote,
): string {
  const name = layer.getField(field)?.alias || field
  const value = feature ? fieldText(feature.attributes, field, layer) : ''
  return value ? `${name} (${format(value)})` : name
}

/**
 * Services round coordinates, and may start a ring at another corner, so each corner only has to exist in the other
 * shape. If the service has repaired a polygon that crossed itself, the corners differ, but its size and length don't.
 */
function isSimilarShape(first: Geometry | null, second: Geometry | null): boolean {
  if (!first || !second) return !first === !second
  // A shape that was moved across the date line is stored on the other side.
  const [one, other] = [normalize(first), normalize(second)]
  const precision = one.spatialReference.isGeographic() ? 1e-7 : 0.02
  const [a, b] = [one, other].map(getVertices) as [Vertex[], Vertex[]]
  return (containsAll(a, b, precision) && containsAll(b, a, precision)) || hasSameSize(one, other, precision)
}

function hasSameSize(one: Geometry, other: Geometry, precision: number): boolean {
  if (!(one instanceof Polygon) || !(other instanceof Polygon)) return false
  const [a, b] = [one, other].map((shape) => {
    const { xmin = 0, ymin = 0, xmax = 0, ymax = 0 } = shape.getExtent() ?? {}
    const length = planarLength(shape)
    return [xmin, ymin, xmax, ymax, length, planarArea(shape) / (length || 1)]
  }) as [number[], number[]]
  return a.every((size, index) => Math.abs(size - b[index]!) <= 2 * precision)
}

type Vertex = [x: number, y: number]

function getVertices(geometry: Geometry): Vertex[] {
  const { x, y, points, paths, rings } = geometry.toJson() as {
    x?: number
    y?: number
    points?: Vertex[]
    paths?: Vertex[][]
    rings?: Vertex[][]
  }
  return points ?? (paths ?? rings)?.flat() ?? [[Number(x), Number(y)]]
}

function containsAll(vertices: Vertex[], expected: Vertex[], precision: number): boolean {
  const toCell = (value: number) => Math.round(value / precision)
  const cells = new Set(vertices.map(([x, y]) => `${toCell(x)} ${toCell(y)}`))
  const offsets = [-1, 0, 1]
  return expected.every(([x, y]) =>
    offsets.some((dx) => offsets.some((dy) => cells.has(`${toCell(x) + dx} ${toCell(y) + dy}`))),
  )
}
