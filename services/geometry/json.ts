import groupRings from '../../rules/shapes/groupRings'
import { isLeftOfSide, signedArea } from '../../rules/shapes/rings'
import ServiceFault from '../ServiceFault'
import { currentRequester, type Requester } from '../turns/requesters'

/** Geometries as requests and responses contain them. */
export type Coordinates = number[]
export interface PointJson {
  x: number | 'NaN'
  y: number | 'NaN'
}
export type GeometryJson =
  | PointJson
  | { points: Coordinates[] }
  | { paths: Coordinates[][] }
  | { rings: Coordinates[][] }
  | { xmin: number; ymin: number; xmax: number; ymax: number }

export type Kind =
  | 'corvaneGeometryPoint'
  | 'corvaneGeometryMultipoint'
  | 'corvaneGeometryPolyline'
  | 'corvaneGeometryPolygon'
  | 'corvaneGeometryEnvelope'

export interface GeoJson {
  type: string
  coordinates?: unknown
  geometries?: GeoJson[]
}

export function kindOf(geometry: GeometryJson): Kind {
  if (!geometry || typeof geometry !== 'object') throw invalidGeometry()
  if ('rings' in geometry) return 'corvaneGeometryPolygon'
  if ('paths' in geometry) return 'corvaneGeometryPolyline'
  if ('points' in geometry) return 'corvaneGeometryMultipoint'
  if ('xmin' in geometry) return 'corvaneGeometryEnvelope'
  if ('x' in geometry) return 'corvaneGeometryPoint'
  throw invalidGeometry()
}

function invalidGeometry(): ServiceFault {
  return new ServiceFault(400, 'This is not a geometry: it has no x, points, paths, rings or xmin.')
}

export function toGeoJson(geometry: GeometryJson): GeoJson {
  if ('rings' in geometry) return { type: 'MultiPolygon', coordinates: polygonsOf(readParts(geometry.rings)) }
  if ('paths' in geometry) {
    const paths = readParts(geometry.paths).filter((path) => path.length > 1)
    return { type: 'MultiLineString', coordinates: paths }
  }
  if ('points' in geometry) return { type: 'MultiPoint', coordinates: dropHeights(geometry.points) }
  if ('xmin' in geometry) return { type: 'Polygon', coordinates: [dropHeights(outlineOf(geometry))] }
  if ('x' in geometry)
    return { type: 'Point', coordinates: dropHeights([[Number(geometry.x), Number(geometry.y)]])[0] }
  throw invalidGeometry()
}

function readParts(lines: Coordinates[][]): Coordinates[][] {
  if (!Array.isArray(lines)) throw new ServiceFault(400, 'The parts of a geometry must be a list.')
  return lines.map(dropHeights)
}

/** Drops heights and measures, because the services compute in the plane and on the ellipsoid. */
function dropHeights(points: Coordinates[]): Coordinates[] {
  if (!Array.isArray(points)) throw new ServiceFault(400, 'The points of a geometry must be a list.')
  return points.map((point, index) => {
    if (!Number.isFinite(point?.[0]) || !Number.isFinite(point[1])) {
      throw new ServiceFault(400, 'A coordinate is not a number.', [`The point at index ${index}`])
    }
    return [point[0], point[1]]
  })
}

/** The corners of a box, with the first one repeated at the end. */
export function outlineOf({ xmin, ymin, xmax, ymax }: Extract<GeometryJson, { xmin: number }>) {
  return [
    [xmin, ymin],
    [xmin, ymax],
    [xmax, ymax],
    [xmax, ymin],
    [xmin, ymin],
  ]
}

/** How many sides can be compared to find out which rings of a request are holes. */
const maxSteps = 10_000_000
const stepsByRequester = new WeakMap<Requester, { steps: number }>()

function polygonsOf(rings: Coordinates[][]): Coordinates[][][] {
  const requester = currentRequester() ?? { isGone: false }
  const total = stepsByRequester.get(requester) ?? { steps: 0 }
  stepsByRequester.set(requester, total)
  return groupRings(rings.filter((ring) => ring.length > 2).map(closeRing), (steps) => {
    total.steps += steps
    if (total.steps > maxSteps) throw new ServiceFault(413, 'The polygon has too many holes.')
  })
}

function closeRing(ring: Coordinates[]): Coordinates[] {
  const [first, last] = [ring[0], ring[ring.length - 1]]
  return first[0] === last[0] && first[1] === last[1] && ring.length > 3 ? ring : [...ring, first]
}

export function isInside(point: Coordinates, ring: Coordinates[]): boolean {
  let inside = false
  for (let i = 0, j = ring.length - 1; i < ring.length; j = i++)
    if (isLeftOfSide(point, ring[i], ring[j])) inside = !inside
  return inside
}

/** Converts a geometry from the database to the kind that the caller expects. */
export function fromGeoJson(geometry: GeoJson | null, kind: Kind): GeometryJson {
  const parts = partsOf(geometry)
  const points = parts.flatMap((part) =>
    part.type === 'MultiPoint'
      ? (part.coordinates as Coordinates[])
      : part.type === 'Point'
        ? [part.coordinates as Coordinates]
        : [],
  )
  if (kind === 'corvaneGeometryPoint')
    return points.length ? { x: points[0][0], y: points[0][1] } : { x: 'NaN', y: 'NaN' }
  if (kind === 'corvaneGeometryMultipoint') return { points }
  if (kind === 'corvaneGeometryPolyline') {
    return {
      paths: parts.flatMap((part) =>
        part.type === 'MultiLineString'
          ? (part.coordinates as Coordinates[][])
          : part.type === 'LineString'
            ? [part.coordinates as Coordinates[]]
            : [],
      ),
    }
  }
  const polygons = parts.flatMap((part) =>
    part.type === 'MultiPolygon'
      ? (part.coordinates as Coordinates[][][])
      : part.type === 'Polygon'
        ? [part.coordinates as Coordinates[][]]
        : [],
  )
  return { rings: polygons.flatMap((rings) => rings.map((ring, index) => orientRing(ring, index === 0))) }
}

function partsOf(geometry: GeoJson | null): GeoJson[] {
  if (!geometry) return []
  if (geometry.type === 'GeometryCollection') return (geometry.geometries ?? []).flatMap(partsOf)
  return (geometry.coordinates as unknown[]).length ? [geometry] : []
}

function orientRing(ring: Coordinates[], clockwise: boolean): Coordinates[] {
  return signedArea(ring) < 0 === clockwise ? ring : ring.toReversed()
}
