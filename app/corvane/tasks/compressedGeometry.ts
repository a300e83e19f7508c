import type { Position } from '../geometry/Geometry'
import Polyline from '../geometry/Polyline'
import type SpatialReference from '../SpatialReference'

const [zFlag, mFlag] = [1, 2]

/**
 * Decodes a line from text with signed numbers in base 32: the factor that made the coordinates integers, and then the
 * steps from point to point. If the text begins with 0, flags tell whether Z and M values follow, each after a "|" and
 * with a separate factor.
 */
export default function readCompressedGeometry(text: string, spatialReference: SpatialReference): Polyline {
  const sections = text
    .split('|')
    .map((section) => (section.match(/[+-][^+\-|]+/g) ?? []).map((token) => Number.parseInt(token, 32) || 0))
  const [first = []] = sections
  const isExtended = first[0] === 0
  const flags = isExtended ? (first[2] ?? 0) : 0
  const [factor = 1, ...steps] = first.slice(isExtended ? 3 : 0)
  const extraSections = [zFlag, mFlag]
    .filter((flag) => flags & flag)
    .map((_, index) => sections[index + 1] ?? [])
  const factors = [factor, factor, ...extraSections.map(([ownFactor]) => ownFactor)]
  let sums = factors.map(() => 0)
  const path: Position[] = []
  for (let index = 0; 2 * index + 1 < steps.length; index++) {
    const step = [
      steps[2 * index]!,
      steps[2 * index + 1]!,
      ...extraSections.map((list) => list[index + 1] ?? 0),
    ]
    sums = sums.map((sum, axis) => sum + step[axis]!)
    path.push(sums.map((sum, axis) => sum / (factors[axis] || 1)))
  }
  const line = new Polyline({
    paths: [path],
    hasZ: !!(flags & zFlag),
    hasM: !!(flags & mFlag),
    spatialReference: spatialReference.toJson(),
  })
  return line.setSpatialReference(spatialReference)
}
