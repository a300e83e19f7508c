import type { Position } from '../../geometry/Geometry'

type Path = readonly Position[]

/** In pixels, except for the angle. */
const sideLength = 25
const head = { length: 15, halfAngle: (20 * Math.PI) / 180, minSegmentLength: 22 }

/**
 * An arrow that shows a turn. It follows the end of the line before the turn and the start of the line after it.
 * `resolution` is the size of a pixel in map units. An arrival has no line after it.
 */
export default function createTurnArrow(before: Path, after: Path | null, resolution: number): Position[] {
  const tail = lastPart(before, sideLength * resolution)
  const front = after ? firstPart(after, sideLength * resolution) : tail
  const joined = after ? [...tail, ...front] : [...tail]
  if (front.length > 1 && getLongerSide(front) >= head.length * resolution)
    return withHead(joined, front, resolution)
  return lastPart(joined, 2 * getLength(front))
}

/** The first part of a line, with a length in map units. If the line is shorter, all of it. */
export function firstPart(path: Path, length: number): Position[] {
  const part: Position[] = path.slice(0, 1)
  let remaining = length
  for (let i = 1; i < path.length; i++) {
    const [from, to] = [path[i - 1]!, path[i]!]
    const segmentLength = distance(from, to)
    if (!segmentLength) continue
    if (segmentLength >= remaining) return [...part, interpolate(from, to, remaining / segmentLength)]
    part.push(to)
    remaining -= segmentLength
  }
  return part.length > 1 ? part : [...path]
}

export function lastPart(path: Path, length: number): Position[] {
  return firstPart([...path].reverse(), length).reverse()
}

/** Adds the head. A short last segment is extended, mostly forward, because the head would be askew on it. */
function withHead(joined: Position[], front: Path, resolution: number): Position[] {
  const end = front.at(-1)!
  const from = front.findLast((position) => distance(position, end) > 0)
  if (!from) return joined
  const length = distance(from, end)
  const missing = Math.max(0, head.minSegmentLength * resolution - length)
  const tip = interpolate(from, end, 1 + (missing * 2) / 3 / length)
  const [x, y] = [(end[0]! - from[0]!) / length, (end[1]! - from[1]!) / length]
  const back = head.length * Math.cos(head.halfAngle) * resolution
  const side = head.length * Math.sin(head.halfAngle) * resolution
  const corner = (sign: 1 | -1): Position => [
    tip[0]! - x * back - sign * y * side,
    tip[1]! - y * back + sign * x * side,
  ]
  return [...joined, tip, corner(1), corner(-1), tip]
}

function interpolate(from: Position, to: Position, fraction: number): Position {
  return [from[0]! + (to[0]! - from[0]!) * fraction, from[1]! + (to[1]! - from[1]!) * fraction]
}

function distance(from: Position, to: Position): number {
  return Math.hypot(to[0]! - from[0]!, to[1]! - from[1]!)
}

function getLength(path: Path): number {
  return path.reduce((sum, position, i) => sum + (i ? distance(path[i - 1]!, position) : 0), 0)
}

function getLongerSide(path: Path): number {
  const sizeAlong = (axis: 0 | 1) => {
    const values = path.map((position) => position[axis]!)
    return Math.max(...values) - Math.min(...values)
  }
  return Math.max(sizeAlong(0), sizeAlong(1))
}
