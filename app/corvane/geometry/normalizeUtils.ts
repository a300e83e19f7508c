import { Deferred } from '../deferredUtils'
import Extent from './Extent'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import Multipoint from './Multipoint'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'
import transform from './transform'
import { copyOf, worldWidth } from './worlds'

/**
 * A geometry with all of it in the one world: what lies beyond the date line comes in on the other side, cut there
 * where it lies across. The geometry itself when there is nothing to do.
 */
export function normalize(geometry: Geometry): Geometry {
  const width = worldWidth(geometry.spatialReference)
  const extent = width ? geometry.getExtent() : null
  if (!extent || (extent.xmin >= -width / 2 && extent.xmax <= width / 2)) return geometry
  if (geometry instanceof Point) return geometry.normalize()
  if (geometry instanceof Multipoint)
    return transform(geometry, ([x, y]) => [x - copyOf(x, width) * width, y])
  // More than the whole world is the whole world.
  if (geometry instanceof Extent && extent.getWidth() >= width)
    return new Extent(-width / 2, extent.ymin, width / 2, extent.ymax, extent.spatialReference)

  const first = copyOf(extent.xmin, width)
  const last = Math.max(first, copyOf(extent.xmax, width) - (isEdge(extent.xmax, width) ? 1 : 0))
  if (first === last) return transform(geometry, ([x, y]) => [x - first * width, y])
  const parts = { paths: [] as Position[][], rings: [] as Position[][] }
  for (let copy = first; copy <= last; copy++) {
    const [west, east] = [(copy - 0.5) * width, (copy + 0.5) * width]
    const moved = ([x, y, ...rest]: Position) => [x! - copy * width, y!, ...rest]
    if (geometry instanceof Polyline) {
      for (const path of geometry.paths)
        parts.paths.push(...clipPath(path, west, east).map((piece) => piece.map(moved)))
    } else {
      const { rings } = geometry instanceof Extent ? Polygon.fromExtent(geometry) : (geometry as Polygon)
      for (const ring of rings) {
        const piece = clipRing(clipRing(ring, west, 1), east, -1)
        if (piece.length > 3) parts.rings.push(piece.map(moved))
      }
    }
  }
  const result =
    geometry instanceof Polyline ? new Polyline({ paths: parts.paths }) : new Polygon({ rings: parts.rings })
  return result.setSpatialReference(geometry.spatialReference)
}

/** The same for a list; nothing of it needs a service, whatever is given as one. */
export function normalizeCentralMeridian(
  geometries: Geometry[],
  _geometryService?: unknown,
  callback?: ((geometries: Geometry[]) => void) | null,
  errback?: ((error: Error) => void) | null,
): Promise<Geometry[]> {
  const result = Promise.resolve().then(() => geometries.map(normalize))
  if (callback || errback) result.then(callback ?? undefined, errback ?? undefined)
  return result
}

/** An argument of an operation, and where in it geometries are found. */
interface ArgumentPaths {
  /** Its place. */
  i: number
  /** Members, as "stops.features"; "*" for every one. */
  p: string[]
}

interface WrappedOperation {
  /** The operation's name. */
  n: string
  /** How many arguments its callers pass. */
  c: number
  a: ArgumentPaths[]
  /** The place of its errback. */
  e: number
}

export type NormalizedMembers = Record<string, Geometry | (Geometry | null)[]>

/** What a wrapped operation gets after its callers' arguments. */
export interface WrapperContext<T = unknown> {
  /** For each listed argument, by path, the normalised geometries. */
  assembly: NormalizedMembers[]
  /** The result that the operation's caller waits for. */
  dfd: Deferred<T>
}

type Operation = (...args: unknown[]) => { cancel?(reason?: Error): void } | null | undefined

/** Wraps the operations that a task class lists in `__msigns`: their geometries come in normalised. */
export function _createWrappers(taskClass: { __msigns: WrappedOperation[]; prototype: object }): void {
  const methods = taskClass.prototype as Record<string, Operation>
  for (const { n: name, c: count, a: paths, e: errbackAt } of taskClass.__msigns) {
    const operation = methods[name]!
    methods[name] = function wrapped(this: { normalization?: boolean }, ...given: unknown[]) {
      const deferred = new Deferred()
      const args = Array.from({ length: count }, (_, index) => given[index])
      try {
        const assembly = paths.map(({ i, p }) =>
          this.normalization === false ? {} : normalizeMembers(args[i], p),
        )
        deferred._pendingDfd = operation.call(this, ...args, { assembly, dfd: deferred })
      } catch (error) {
        ;(args[errbackAt] as ((error: unknown) => void) | undefined)?.(error)
        deferred.reject(error)
      }
      // Who gave an errback has dealt with the failure.
      if (args[errbackAt]) deferred.promise.catch(() => undefined)
      return deferred.promise
    }
  }
}

function normalizeMembers(argument: unknown, paths: string[]): NormalizedMembers {
  const found: NormalizedMembers = {}
  if (typeof argument !== 'object' || argument === null) return found
  const record = argument as Record<string, unknown>
  for (const path of paths.flatMap((one) => (one === '*' ? Object.keys(record) : [one]))) {
    let value: unknown = record
    for (const key of path.split('.')) value = (value as Record<string, unknown> | null | undefined)?.[key]
    const normalized = normalizeValue(value)
    if (normalized) found[path] = normalized
  }
  return found
}

/** Of a geometry, a list of geometries or features, or a set of features. */
function normalizeValue(value: unknown): NormalizedMembers[string] | null {
  if (isGeometry(value)) return normalize(value)
  const list = Array.isArray(value) ? value : (value as { features?: unknown[] } | null | undefined)?.features
  if (!Array.isArray(list) || !list.some((entry) => isGeometry(entry) || isGeometry(entry?.geometry)))
    return null
  return list.map((entry) => {
    const geometry = isGeometry(entry) ? entry : entry?.geometry
    return isGeometry(geometry) ? normalize(geometry) : null
  })
}

function isGeometry(value: unknown): value is Geometry {
  return typeof value === 'object' && value !== null && 'getExtent' in value && 'spatialReference' in value
}

function isEdge(x: number, width: number): boolean {
  return Math.abs((x + width / 2) % width) < width * 1e-12
}

/** The part of a ring beyond a meridian: east of it for `side` 1, west for -1. */
function clipRing(ring: Position[], meridian: number, side: 1 | -1): Position[] {
  const result: Position[] = []
  const isIn = ([x]: Position) => (x! - meridian) * side >= 0
  for (let i = 1; i < ring.length; i++) {
    const [from, to] = [ring[i - 1]!, ring[i]!]
    if (isIn(from)) result.push(from)
    if (isIn(from) !== isIn(to)) result.push(crossing(from, to, meridian))
  }
  if (result.length) result.push(result[0]!)
  return result
}

function clipPath(path: Position[], west: number, east: number): Position[][] {
  const pieces: Position[][] = []
  let piece: Position[] = []
  const isIn = ([x]: Position) => x! >= west && x! <= east
  const end = () => {
    if (piece.length > 1) pieces.push(piece)
    piece = []
  }
  path.forEach((to, index) => {
    const from = path[index - 1]
    if (from) {
      // In the order in which the segment meets them.
      const meetings = [west, east]
        .filter((meridian) => (from[0]! - meridian) * (to[0]! - meridian) < 0)
        .sort((a, b) => Math.abs(a - from[0]!) - Math.abs(b - from[0]!))
      for (const meridian of meetings) {
        piece.push(crossing(from, to, meridian))
        if (piece.length > 1) end()
      }
    }
    if (isIn(to)) piece.push(to)
    else end()
  })
  end()
  return pieces
}

function crossing([x1, y1]: Position, [x2, y2]: Position, x: number): Position {
  return [x, y1! + ((x - x1!) / (x2! - x1!)) * (y2! - y1!)]
}

const normalizeUtils = { normalize, normalizeCentralMeridian, _createWrappers }

export default normalizeUtils
