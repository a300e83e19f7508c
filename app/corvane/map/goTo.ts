import commonExtent from '../geometry/commonExtent'
import Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import Graphic from '../graphic'
import type CorvaneMap from '../map'
import { inReference, whenProjectable } from './inReference'

type Place = Geometry | Graphic

export interface GoToOptions {
  /** The scale at which to show a single point, unless the map is already closer. */
  scale?: number
  /** How much larger than the places the view should be. An extent gets no margin by default. */
  expand?: number
}

/**
 * Shows places or features, in any coordinate system, in the uncovered part of the map: areas as a whole, a single
 * point in the center. Resolves once the map has arrived. Without any place, the map stays where it is.
 */
export default async function goTo(
  map: CorvaneMap,
  target: Place | Place[],
  { scale = 10_000, expand = target instanceof Extent ? 1 : 1.1 }: GoToOptions = {},
): Promise<void> {
  const extents = [target]
    .flat()
    .flatMap((place) => commonExtent([place instanceof Graphic ? place.geometry : place]) ?? [])
  const reference = map.spatialReference
  const shown = await whenProjectable(
    extents.map(({ spatialReference }) => spatialReference),
    () => extents.map((extent) => inReference(extent, reference)),
  )
  const all = commonExtent(shown)
  if (!all) return
  if (all.getWidth() || all.getHeight()) await map.setExtent(all.expand(expand), true, true)
  else {
    void map.setScale(Math.min(map.getScale(), scale))
    await map.centerAt(all.getCenter())
  }
}

/**
 * The scale after zooming in by a factor. Without levels, it stops at 1:1,000. Otherwise, zooming in on one feature
 * after another would soon show nothing else.
 */
export function closerScale(map: CorvaneMap, times: number): number {
  return Math.max(map.getScale() / times, map.getNumLevels() ? 0 : 1000)
}
