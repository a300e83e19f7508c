import type Extent from '../../geometry/Extent'
import { mappingBetween } from '../../geometry/projection'
import type SpatialReference from '../../SpatialReference'
import type { SpatialReferenceJSON } from '../../SpatialReference'

/** The coordinate system whose images of an area are distorted the least when they are reprojected to the map's. */
export default function findLeastDistorted<T extends SpatialReferenceJSON>(
  systems: T[],
  area: Extent,
  target: SpatialReference,
): T | undefined {
  let [best, minDistortion]: [T | undefined, number] = [undefined, Number.POSITIVE_INFINITY]
  for (const system of systems) {
    const distortion = measureDistortion(system, area, target)
    if (distortion < minDistortion) [best, minDistortion] = [system, distortion]
  }
  return best
}

/** How much reprojecting distorts an area: the deviation from plain scaling, relative to the size of the image. */
function measureDistortion(system: SpatialReferenceJSON, area: Extent, target: SpatialReference): number {
  const [toSystem, toTarget] = [system, target].map((to) => mappingBetween(area.spatialReference, to))
  if (!toSystem || !toTarget) return Number.POSITIVE_INFINITY
  const steps = [0.1, 0.3, 0.5, 0.7, 0.9]
  const points = steps.flatMap((x) =>
    steps.map((y): [number, number] => [
      area.xmin + x * (area.xmax - area.xmin),
      area.ymin + y * (area.ymax - area.ymin),
    ]),
  )
  const [from, to] = [centerPoints(points.map(toSystem)), centerPoints(points.map(toTarget))]
  const scale = dotProduct(from, to) / dotProduct(to, to)
  const residuals = from.map((value, i) => value - scale * to[i]!)
  const distortion = dotProduct(residuals, residuals) / dotProduct(from, from)
  return scale > 0 && Number.isFinite(distortion) ? distortion : Number.POSITIVE_INFINITY
}

/** The coordinates relative to their center, in one list. */
function centerPoints(points: [number, number][]): number[] {
  const center = [0, 1].map((axis) => points.reduce((sum, point) => sum + point[axis]!, 0) / points.length)
  return points.flatMap(([x, y]) => [x - center[0]!, y - center[1]!])
}

function dotProduct(a: number[], b: number[]): number {
  return a.reduce((sum, value, i) => sum + value * b[i]!, 0)
}
