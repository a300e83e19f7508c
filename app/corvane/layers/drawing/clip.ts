import type { Box } from './paths'

/** A section of a line inside a box, and its distance from the start of the line. */
export interface LineSection {
  part: number[]
  start: number
}

/** The sections of a line that are inside a box. */
export function clipLine(part: number[], box: Box, isClosed: boolean): LineSection[] {
  const sections: LineSection[] = []
  let section: LineSection | null = null
  let distance = 0
  const last = part.length - 2
  for (let i = isClosed ? 0 : 2, j = isClosed ? last : 0; i <= last; j = i, i += 2) {
    const [ax, ay, bx, by] = [part[j]!, part[j + 1]!, part[i]!, part[i + 1]!]
    const length = Math.hypot(bx - ax, by - ay)
    const range = clipSegment(ax, ay, bx, by, box)
    if (range) {
      const [from, to] = range
      if (!section || from > 0) {
        section = { part: [ax + (bx - ax) * from, ay + (by - ay) * from], start: distance + length * from }
        sections.push(section)
      }
      section.part.push(ax + (bx - ax) * to, ay + (by - ay) * to)
      if (to < 1) section = null
    } else section = null
    distance += length
  }
  return sections
}

/** Where a segment enters and leaves a box, as fractions of its length. Null if it misses the box. */
function clipSegment(ax: number, ay: number, bx: number, by: number, box: Box): [number, number] | null {
  let [from, to] = [0, 1]
  const [dx, dy] = [bx - ax, by - ay]
  const edges = [
    [-dx, ax - box[0]],
    [dx, box[2] - ax],
    [-dy, ay - box[1]],
    [dy, box[3] - ay],
  ] as const
  for (const [step, distance] of edges) {
    if (step === 0) {
      if (distance < 0) return null
    } else if (step < 0) from = Math.max(from, distance / step)
    else to = Math.min(to, distance / step)
  }
  return from < to ? [from, to] : null
}

/** Clips a ring to a box, edge by edge. Where the area continues outside, the result follows the edges. */
export function clipRing(ring: number[], box: Box): number[] {
  let result = ring
  for (const [axis, edge, sign] of [
    [0, box[0], 1],
    [0, box[2], -1],
    [1, box[1], 1],
    [1, box[3], -1],
  ] as const) {
    const points = result
    result = []
    for (let i = 0, j = points.length - 2; i < points.length; j = i, i += 2) {
      const [previous, current] = [(points[j + axis]! - edge) * sign, (points[i + axis]! - edge) * sign]
      if (previous >= 0 !== current >= 0) {
        const fraction = previous / (previous - current)
        result.push(
          points[j]! + (points[i]! - points[j]!) * fraction,
          points[j + 1]! + (points[i + 1]! - points[j + 1]!) * fraction,
        )
      }
      if (current >= 0) result.push(points[i]!, points[i + 1]!)
    }
  }
  return result
}
