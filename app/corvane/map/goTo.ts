import commonExtent from '../geometry/commonExtent'
import Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import Graphic from '../graphic'
import type CorvaneMap from '../map'
import { convertExtent, whenProjectable } from './reproject'

type Target = Geometry | Graphic

export interface GoToOptions {
  /** The scale at which to show a single point, unless the map is already closer. */
  scale?: number
  /** How much larger than the targets the view should be. An extent gets no margin by default. */
  expand?: number
}

/**
 * Shows geometries or features, in any coordinate system, in the uncovered part of the map: areas as a whole, a single
 * point in the center. Resolves once the map has arrived. Without any geometry, the map stays where it is.
 */
export default async function goTo(
  map: CorvaneMap,
  target: Target | Target[],
  { scale = 10_000, expand = target instanceof Extent ? 1 : 1.1 }: GoToOptions = {},
): Promise<void> {
  const extents = [target]
    .flat()
    .flatMap((item) => commonExtent([item instanceof Graphic ? item.geometry : item]) ?? [])
  const reference = map.spatialReference
  const converted = await whenProjectable(
    extents.map(({ spatialReference }) => spatialReference),
    () => extents.map((extent) => convertExtent(extent, reference)),
  )
  const extent = commonExtent(converted)
  if (!extent) return
  if (extent.getWidth() || extent.getHeight()) await map.setExtent(extent.expand(expand), true, true)
  else {
    void map.setScale(Math.min(map.getScale(), scale))
    await map.centerAt(extent.getCenter())
  }
}

/**
 * The scale after zooming in by a factor. Without levels, it stops at 1:1,000. Otherwise, zooming in on one feature
 * after another would soon show nothing else.
 */
export function closerScale(map: CorvaneMap, factor: number): number {
  return Math.max(map.getScale() / factor, map.getNumLevels() ? 0 : 1000)
}
