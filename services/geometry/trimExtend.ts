import ServiceFault from '../ServiceFault'
import type { Coordinates } from './json'
import { type Operation, readGeometries, readGeometry, readNumber, withReference } from './Operation'
import { readSpatialReference } from './references'

/** How many pairs of segments can be compared, which takes a fifth of a second. */
const maxPairs = 10_000_000

/** Flags of `extendHow`. */
const notAtStart = 8
const notAtEnd = 16

/**
 * Trims lines at a guide line and keeps what is to its left, or extends them to it. If a line can't be trimmed or
 * extended, it comes back empty.
 */
const trimExtend: Operation = async (database, parameters) => {
  const { geometries } = readGeometries(parameters, 'polylines')
  const reference = await readSpatialReference(database, parameters.sr)
  const guide = readGeometry(parameters, 'trimExtendTo')
  if (!('paths' in guide)) throw new ServiceFault(400, 'The parameter "trimExtendTo" must be a polyline.')
  const flags = readNumber(parameters, 'extendHow', 0)
  const guideSegments = toSegments(guide.paths)
  const paths = geometries.map((geometry) => ('paths' in geometry ? geometry.paths : []))
  if (paths.flat().reduce((sum, { length }) => sum + length, 0) * guideSegments.length > maxPairs)
    throw new ServiceFault(413, 'The lines have too many points.')
  const result = paths.map((lines) => ({
    paths: lines.flatMap((path) => trimOrExtend(path, guideSegments, flags)),
  }))
  return { geometryType: 'corvaneGeometryPolyline', geometries: withReference(result, reference) }
}
export default trimExtend

type Segment = [Coordinates, Coordinates]

function trimOrExtend(path: Coordinates[], guideSegments: Segment[], flags: number): Coordinates[][] {
  const pieces = split(path, guideSegments)
  if (pieces.length > 1) return pieces.filter(({ isLeft }) => isLeft).map(({ points }) => points)
  const start = flags & notAtStart ? undefined : extend(path[1], path[0], guideSegments)
  const end = flags & notAtEnd ? undefined : extend(path.at(-2)!, path.at(-1)!, guideSegments)
  return start || end ? [[...(start ? [start] : []), ...path, ...(end ? [end] : [])]] : []
}

interface Piece {
  points: Coordinates[]
  isLeft: boolean
}

function split(path: Coordinates[], guideSegments: Segment[]): Piece[] {
  const pieces: Piece[] = []
  let points = [path[0]]
  let isLeft: boolean | undefined
  for (let i = 1; i < path.length; i++) {
    const crossings: { along: number; side: number }[] = []
    for (const [c, d] of guideSegments) {
      const { along, across } = intersect(path[i - 1], path[i], c, d)
      if (along > 1e-12 && along < 1 - 1e-12 && across >= 0 && across < 1)
        crossings.push({ along, side: sideOf(c, d, path[i - 1]) })
    }
    for (const crossing of crossings.sort((a, b) => a.along - b.along)) {
      const point = interpolate(path[i - 1], path[i], crossing.along)
      // The line changes sides at each crossing. The first crossing shows where it started.
      isLeft ??= crossing.side > 0
      pieces.push({ points: [...points, point], isLeft })
      isLeft = !isLeft
      points = [point]
    }
    points.push(path[i])
  }
  pieces.push({ points, isLeft: isLeft ?? true })
  return pieces
}

/** Where a segment first meets a guide if it is extended beyond its end. */
function extend(from: Coordinates, to: Coordinates, guideSegments: Segment[]): Coordinates | undefined {
  const nearest = guideSegments
    .map(([c, d]) => intersect(from, to, c, d))
    .filter(({ along, across }) => along > 1 + 1e-12 && across >= 0 && across <= 1)
    .sort((a, b) => a.along - b.along)[0]
  return nearest && interpolate(from, to, nearest.along)
}

function toSegments(lines: Coordinates[][]): Segment[] {
  return lines.flatMap((line) => line.slice(1).map((point, i): Segment => [line[i], point]))
}

/** Positive if the point is to the left of the line from a to b. */
function sideOf(a: Coordinates, b: Coordinates, point: Coordinates): number {
  return (b[0] - a[0]) * (point[1] - a[1]) - (b[1] - a[1]) * (point[0] - a[0])
}

/** Where two lines meet, as fractions of the way from a to b and from c to d. Not finite for parallel lines. */
function intersect(a: Coordinates, b: Coordinates, c: Coordinates, d: Coordinates) {
  const [px, py, qx, qy] = [b[0] - a[0], b[1] - a[1], d[0] - c[0], d[1] - c[1]]
  const cross = px * qy - py * qx
  return {
    along: ((c[0] - a[0]) * qy - (c[1] - a[1]) * qx) / cross,
    across: ((c[0] - a[0]) * py - (c[1] - a[1]) * px) / cross,
  }
}

function interpolate(a: Coordinates, b: Coordinates, fraction: number): Coordinates {
  return [a[0] + (b[0] - a[0]) * fraction, a[1] + (b[1] - a[1]) * fraction]
}
