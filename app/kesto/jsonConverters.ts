type Position = number[]
type Ring = Position[]

/** Geometries, features, and feature sets as services return them, as far as they can be converted. */
interface ServiceGeometry {
  x?: number | string | null
  y?: number | string | null
  points?: Position[]
  paths?: Position[][]
  rings?: Ring[]
  spatialReference?: { wkid?: number }
}
interface ServiceFeature {
  geometry?: ServiceGeometry | null
  attributes?: Record<string, unknown> | null
}
interface ServiceFeatureSet {
  features: (ServiceFeature | null | undefined)[]
}
type ServiceObject = ServiceGeometry | ServiceFeature | ServiceFeatureSet

interface GeoJson {
  type: string
  coordinates?: unknown
  geometries?: GeoJson[]
  geometry?: GeoJson | null
  properties?: Record<string, unknown> | null
  features?: GeoJson[]
}

/** Writes GeoJSON. Coordinates aren't projected, so they should be longitudes and latitudes. */
export function corvaneConverter() {
  return { toGeoJson }
}

/** Reads GeoJSON. */
export function geoJsonConverter() {
  return { toCorvane }
}

export default { corvaneConverter, geoJsonConverter }

function toGeoJson(object: ServiceObject | null | undefined): GeoJson | null | undefined {
  if (!object) return
  if ('features' in object) {
    const features = object.features.filter((feature) => !!feature).map(writeFeature)
    return { type: 'FeatureCollection', features }
  }
  return 'geometry' in object || 'attributes' in object
    ? writeFeature(object)
    : writeGeometry(object as ServiceGeometry)
}

function writeFeature({ geometry, attributes }: ServiceFeature): GeoJson {
  const feature: GeoJson = { type: 'Feature', geometry: geometry ? writeGeometry(geometry) : null }
  if (attributes) feature.properties = { ...attributes }
  return feature
}

function writeGeometry({ x, y, points, paths, rings }: ServiceGeometry): GeoJson | null {
  if (isCoordinate(x) && isCoordinate(y)) return { type: 'Point', coordinates: [x, y] }
  if (points?.length) return { type: 'MultiPoint', coordinates: points }
  if (paths?.length === 1) return { type: 'LineString', coordinates: paths[0] }
  if (paths?.length) return { type: 'MultiLineString', coordinates: paths }
  const polygons = rings?.length ? toPolygons(rings) : []
  if (polygons.length === 1) return { type: 'Polygon', coordinates: polygons[0] }
  return polygons.length ? { type: 'MultiPolygon', coordinates: polygons } : null
}

function isCoordinate(value: unknown): boolean {
  return value === 0 || (!!value && value !== 'NaN')
}

/**
 * Outer rings are clockwise, and each hole belongs to the innermost one around it, wherever it is in the list. In
 * GeoJSON, all rings have the opposite direction.
 */
function toPolygons(rings: Ring[]): Ring[][] {
  const outer = new Map<Ring, { rings: Ring[]; box: Box }>()
  for (const ring of rings) if (isClockwise(ring)) outer.set(ring, { rings: [ring], box: boxOf(ring) })
  const polygons = [...outer.values()]
  let last: (typeof polygons)[number] | undefined
  for (const ring of rings) {
    if (outer.has(ring)) {
      last = outer.get(ring)
      continue
    }
    const box = boxOf(ring)
    const [first, ...others] = polygons.filter(
      (polygon) => contains(polygon.box, box) && isRingInside(ring, polygon.rings[0]!),
    )
    const innermost = others.reduce((best, next) => (contains(best!.box, next.box) ? next : best), first)
    // A hole outside all rings stays with the ring before it.
    ;(innermost ?? last)?.rings.push(ring)
  }
  return polygons.map((polygon) => polygon.rings.map((ring) => [...ring].reverse()))
}

/** Rings are closed; one without an area counts as clockwise. */
function isClockwise(ring: Ring): boolean {
  let sum = 0
  for (let i = 1; i < ring.length; i++) {
    const [[x1, y1], [x2, y2]] = [ring[i - 1] as [number, number], ring[i] as [number, number]]
    sum += (x2 - x1) * (y2 + y1)
  }
  return sum >= 0
}

type Box = [xmin: number, ymin: number, xmax: number, ymax: number]

function boxOf(ring: Ring): Box {
  const box: Box = [Infinity, Infinity, -Infinity, -Infinity]
  for (const [x, y] of ring as [number, number][]) {
    box[0] = Math.min(box[0], x)
    box[1] = Math.min(box[1], y)
    box[2] = Math.max(box[2], x)
    box[3] = Math.max(box[3], y)
  }
  return box
}

function contains(outer: Box, inner: Box): boolean {
  return outer[0] <= inner[0] && outer[1] <= inner[1] && outer[2] >= inner[2] && outer[3] >= inner[3]
}

/** Rings of a polygon don't cross, so it is enough to test the first corner that isn't on the other ring's outline. */
function isRingInside(ring: Ring, outer: Ring): boolean {
  for (const corner of ring as [number, number][]) {
    const side = sideOf(corner, outer)
    if (side) return side > 0
  }
  return true
}

/** 1 within the ring, -1 outside, 0 on its outline. */
function sideOf([x, y]: [number, number], ring: Ring): number {
  let side = -1
  for (let i = 1; i < ring.length; i++) {
    const [[ax, ay], [bx, by]] = [ring[i - 1] as [number, number], ring[i] as [number, number]]
    const cross = (bx - ax) * (y - ay) - (by - ay) * (x - ax)
    const isWithinX = x >= Math.min(ax, bx) && x <= Math.max(ax, bx)
    if (cross === 0 && isWithinX && y >= Math.min(ay, by) && y <= Math.max(ay, by)) return 0
    if (ay > y !== by > y && cross > 0 === by > ay) side = -side
  }
  return side
}

function toCorvane(object: GeoJson | null | undefined): ServiceObject | undefined {
  if (!object) return
  if (object.type === 'FeatureCollection') return { features: (object.features ?? []).map(readFeature) }
  return object.type === 'Feature' ? readFeature(object) : readGeometry(object)
}

function readFeature({ geometry, properties }: GeoJson): ServiceFeature {
  return {
    ...(geometry && { geometry: readGeometry(geometry) }),
    ...(properties && { attributes: { ...properties } }),
  }
}

const partsKeys: Record<string, 'points' | 'paths' | 'rings'> = {
  Point: 'points',
  MultiPoint: 'points',
  LineString: 'paths',
  MultiLineString: 'paths',
  Polygon: 'rings',
  MultiPolygon: 'rings',
}

/** A collection becomes one geometry. Members with a different kind of geometry than the first are left out. */
function readGeometry(geometry: GeoJson): ServiceGeometry {
  const all = geometry.type === 'GeometryCollection' ? (geometry.geometries ?? []) : [geometry]
  const partsKey = partsKeys[all[0]?.type ?? '']
  if (!partsKey) throw new Error(`A geometry of the type "${all[0]?.type ?? geometry.type}" can't be read.`)
  const members = all.filter(({ type }) => partsKeys[type] === partsKey)
  const spatialReference = { wkid: 4326 }
  if (members.length === 1 && members[0]!.type === 'Point') {
    const [x = null, y = null] = (members[0]!.coordinates ?? []) as Position
    return { spatialReference, x, y }
  }
  return { spatialReference, [partsKey]: members.flatMap(partsOf) }
}

/** The positions, paths or rings that a member adds. */
function partsOf({ type, coordinates }: GeoJson): unknown[] {
  if (type === 'Point' || type === 'LineString') return [coordinates]
  if (type === 'Polygon') return orient(coordinates as Ring[])
  return type === 'MultiPolygon' ? (coordinates as Ring[][]).flatMap(orient) : (coordinates as unknown[])
}

/** Makes the outer ring clockwise, and the holes counterclockwise. */
function orient(rings: Ring[]): Ring[] {
  return rings.map((ring, index) => (isClockwise(ring) === (index === 0) ? ring : [...ring].reverse()))
}
