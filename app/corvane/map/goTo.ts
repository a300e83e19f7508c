import around from '../geometry/around'
import Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import Graphic from '../graphic'
import type CorvaneMap from '../map'
import { inReference, whenKnown } from './inReference'

type Place = Geometry | Graphic

export interface GoToOptions {
  /** The scale at which a single place shows; a map that is closer already stays so. */
  scale?: number
  /** How much larger than the places the view is. An extent is shown as it is. */
  expand?: number
}

/**
 * Shows places and features, whatever system their coordinates are in: an area whole, a single place in the middle,
 * both beside what covers the map. Resolves when the map stands there; without any place it stays where it is.
 */
export default async function goTo(
  map: CorvaneMap,
  target: Place | Place[],
  { scale = 10_000, expand = target instanceof Extent ? 1 : 1.1 }: GoToOptions = {},
): Promise<void> {
  const extents = [target]
    .flat()
    .flatMap((place) => around([place instanceof Graphic ? place.geometry : place]) ?? [])
  const reference = map.spatialReference
  const shown = await whenKnown(
    extents.map(({ spatialReference }) => spatialReference),
    () => extents.map((extent) => inReference(extent, reference)),
  )
  const all = around(shown)
  if (!all) return
  if (all.getWidth() || all.getHeight()) await map.setExtent(all.expand(expand), true, true)
  else {
    void map.setScale(Math.min(map.getScale(), scale))
    await map.centerAt(all.getCenter())
  }
}

/**
 * The scale so many times closer. Where no levels end it, whoever goes on from place to place would soon see nothing
 * but the place.
 */
export function closerScale(map: CorvaneMap, times: number): number {
  return Math.max(map.getScale() / times, map.getNumLevels() ? 0 : 1000)
}
