import boundsOf from '../maps/boundsOf'
import ServiceFault from '../ServiceFault'
import { type Asker, currentAsker } from '../turns/askers'

/** Geometries as the services write them. */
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
  if (!geometry || typeof geometry !== 'object') throw notGeometry()
  if ('rings' in geometry) return 'corvaneGeometryPolygon'
  if ('paths' in geometry) return 'corvaneGeometryPolyline'
  if ('points' in geometry) return 'corvaneGeometryMultipoint'
  if ('xmin' in geometry) return 'corvaneGeometryEnvelope'
  if ('x' in geometry) return 'corvaneGeometryPoint'
  throw notGeometry()
}

function notGeometry(): ServiceFault {
  return new ServiceFault(400, 'This is not a geometry: it has none of x, points, paths, rings and xmin.')
}

export function toGeoJson(geometry: GeometryJson): GeoJson {
  if ('rings' in geometry) return { type: 'MultiPolygon', coordinates: polygonsOf(parts(geometry.rings)) }
  if ('paths' in geometry) {
    const paths = parts(geometry.paths).filter((path) => path.length > 1)
    return { type: 'MultiLineString', coordinates: paths }
  }
  if ('points' in geometry) return { type: 'MultiPoint', coordinates: flat(geometry.points) }
  if ('xmin' in geometry) return { type: 'Polygon', coordinates: [flat(outlineOf(geometry))] }
  if ('x' in geometry)
    return { type: 'Point', coordinates: flat([[Number(geometry.x), Number(geometry.y)]])[0] }
  throw notGeometry()
}

function parts(lines: Coordinates[][]): Coordinates[][] {
  if (!Array.isArray(lines)) throw new ServiceFault(400, 'The parts of a geometry must be a list.')
  return lines.map(flat)
}

/** Heights and measures stay behind: the services compute in the plane and on the ellipsoid. */
function flat(points: Coordinates[]): Coordinates[] {
  if (!Array.isArray(points)) throw new ServiceFault(400, 'The points of a geometry must be a list.')
  return points.map((point, index) => {
    if (!Number.isFinite(point?.[0]) || !Number.isFinite(point[1])) {
      throw new ServiceFault(400, 'A coordinate is not a number.', [`The point at place ${index}`])
    }
    return [point[0], point[1]]
  })
}

/** The corners of a box, the first one once more at the end. */
export function outlineOf({ xmin, ymin, xmax, ymax }: Extract<GeometryJson, { xmin: number }>) {
  return [
    [xmin, ymin],
    [xmin, ymax],
    [xmax, ymax],
    [xmax, ymin],
    [xmin, ymin],
  ]
}

/** Points of a hole that are looked at: where it touches its outline, some lie on that. */
const tries = 16
/** Sides of outlines that all holes of a request are held against. */
const mostSteps = 10_000_000
/** Parts of an outline's height whose sides are known by themselves. */
const mostStrips = 50
const spent = new WeakMap<Asker, { steps: number }>()

/** Clockwise rings are outer ones; every other ring is a hole of the smallest outer ring around it. */
function polygonsOf(rings: Coordinates[][]): Coordinates[][][] {
  const closed = rings.filter((ring) => ring.length > 2).map(close)
  const outer = closed.filter((ring) => signedArea(ring) <= 0)
  const holes = closed.filter((ring) => signedArea(ring) > 0)
  if (!outer.length) return holes.map((ring) => [ring])
  const asker = currentAsker() ?? { isGone: false }
  const work = spent.get(asker) ?? { steps: 0 }
  spent.set(asker, work)
  const spend = (count: number) => {
    work.steps += count
    if (work.steps > mostSteps) throw new ServiceFault(413, 'The polygon has too many holes.')
  }
  const polygonOf = (ring: Coordinates[], size: number) => {
    const box = boundsOf(ring)
    let sidesAt: ReturnType<typeof sidesByHeight> | undefined
    const holds = (point: Coordinates) => {
      sidesAt ??= sidesByHeight(ring, box, spend)
      const sides = sidesAt(point)
      spend(sides.length)
      return sides.filter((end) => isBeside(point, ring[end], ring[end - 1])).length % 2 > 0
    }
    return { rings: [ring], size, box, holds }
  }
  const polygons = outer
    .map((ring) => polygonOf(ring, Math.abs(signedArea(ring))))
    .sort((a, b) => a.size - b.size)
  for (const hole of holes) {
    const alone = polygonOf(hole, Infinity)
    const { xmin, ymin, xmax, ymax } = alone.box
    const step = Math.ceil(hole.length / tries)
    const points = hole.filter((_, index) => index % step === 0)
    const owner = polygons.find(({ box, holds }) => {
      spend(1)
      if (box.xmin > xmax || box.xmax < xmin || box.ymin > ymax || box.ymax < ymin) return false
      return points.some(holds)
    })
    if (owner) owner.rings.push(hole)
    else polygons.push(alone)
  }
  return polygons.map((polygon) => polygon.rings)
}

type Box = ReturnType<typeof boundsOf>

/** Sorts a ring's sides into strips, so that a point is held only against those at its height. */
function sidesByHeight(ring: Coordinates[], { ymin, ymax }: Box, spend: (count: number) => void) {
  const last = Math.min(mostStrips, ring.length) - 1
  const stripOf = ([, y]: Coordinates) => Math.floor(last * ((y - ymin) / (ymax - ymin))) || 0
  const strips = Array.from({ length: last + 1 }, (): number[] => [])
  for (let end = 1; end < ring.length; end++) {
    const [from, to] = [stripOf(ring[end - 1]), stripOf(ring[end])]
    spend(Math.abs(to - from))
    for (let strip = Math.min(from, to); strip <= Math.max(from, to); strip++) strips[strip].push(end)
  }
  return (point: Coordinates) => strips[stripOf(point)] ?? []
}

function close(ring: Coordinates[]): Coordinates[] {
  const [first, last] = [ring[0], ring[ring.length - 1]]
  return first[0] === last[0] && first[1] === last[1] && ring.length > 3 ? ring : [...ring, first]
}

/** Negative for clockwise rings. */
function signedArea(ring: Coordinates[]): number {
  let sum = 0
  for (let i = 1; i < ring.length; i++) {
    sum += (ring[i - 1][0] - ring[0][0]) * (ring[i][1] - ring[0][1])
    sum -= (ring[i][0] - ring[0][0]) * (ring[i - 1][1] - ring[0][1])
  }
  return sum / 2
}

export function isInside(point: Coordinates, ring: Coordinates[]): boolean {
  let inside = false
  for (let i = 0, j = ring.length - 1; i < ring.length; j = i++)
    if (isBeside(point, ring[i], ring[j])) inside = !inside
  return inside
}

/** Whether a side lies to the right of a point, at its height. */
function isBeside([x, y]: Coordinates, [ax, ay]: Coordinates, [bx, by]: Coordinates): boolean {
  return ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax
}

/** Writes what the database answers as a geometry of the kind that the caller expects. */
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
  return { rings: polygons.flatMap((rings) => rings.map((ring, index) => turn(ring, index === 0))) }
}

function partsOf(geometry: GeoJson | null): GeoJson[] {
  if (!geometry) return []
  if (geometry.type === 'GeometryCollection') return (geometry.geometries ?? []).flatMap(partsOf)
  return (geometry.coordinates as unknown[]).length ? [geometry] : []
}

function turn(ring: Coordinates[], clockwise: boolean): Coordinates[] {
  return signedArea(ring) < 0 === clockwise ? ring : ring.toReversed()
}
