import type Extent from '../../geometry/Extent'
import { mappingBetween } from '../../geometry/projection'
import type SpatialReference from '../../SpatialReference'
import type { SpatialReferenceJSON } from '../../SpatialReference'

/** The coordinate system whose images of an area are distorted the least when they are reprojected to the map's. */
export default function leastBent<T extends SpatialReferenceJSON>(
  systems: T[],
  area: Extent,
  target: SpatialReference,
): T | undefined {
  let [best, least]: [T | undefined, number] = [undefined, Number.POSITIVE_INFINITY]
  for (const system of systems) {
    const bend = bendOf(system, area, target)
    if (bend < least) [best, least] = [system, bend]
  }
  return best
}

/** How much reprojecting distorts an area: the deviation from plain scaling, relative to the size of the image. */
function bendOf(system: SpatialReferenceJSON, area: Extent, target: SpatialReference): number {
  const [there, here] = [system, target].map((to) => mappingBetween(area.spatialReference, to))
  if (!there || !here) return Number.POSITIVE_INFINITY
  const steps = [0.1, 0.3, 0.5, 0.7, 0.9]
  const places = steps.flatMap((x) =>
    steps.map((y): [number, number] => [
      area.xmin + x * (area.xmax - area.xmin),
      area.ymin + y * (area.ymax - area.ymin),
    ]),
  )
  const [from, to] = [centred(places.map(there)), centred(places.map(here))]
  const scale = product(from, to) / product(to, to)
  const off = from.map((value, i) => value - scale * to[i]!)
  const bend = product(off, off) / product(from, from)
  return scale > 0 && Number.isFinite(bend) ? bend : Number.POSITIVE_INFINITY
}

/** The coordinates relative to their center, in one list. */
function centred(places: [number, number][]): number[] {
  const middle = [0, 1].map((axis) => places.reduce((sum, at) => sum + at[axis]!, 0) / places.length)
  return places.flatMap(([x, y]) => [x - middle[0]!, y - middle[1]!])
}

function product(a: number[], b: number[]): number {
  return a.reduce((sum, value, i) => sum + value * b[i]!, 0)
}
