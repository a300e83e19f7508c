import type Extent from '../geometry/Extent'
import type { PointJSON } from '../geometry/Geometry'
import Point from '../geometry/Point'
import { isLoaded, load, project } from '../geometry/projection'
import { joined } from '../geometry/worlds'
import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'

/** Converts an extent to another coordinate system, in one piece even if it crosses the date line. */
export function inReference(extent: Extent, reference: SpatialReference): Extent {
  const whole = joined(extent)
  return extent.spatialReference.equals(reference) ? whole : project(whole, reference)
}

/** Converts a point to another coordinate system. A pair contains longitude and latitude. */
export function placeOf(
  point: Point | PointJSON | [number, number],
  reference: SpatialReference,
): { x: number; y: number } {
  const place = point instanceof Point ? point : new Point(point as PointJSON)
  return place.spatialReference.equals(reference) ? place : project(place, reference)
}

/** Runs `use` at once if the coordinate systems are loaded, or else as soon as they are. */
export function whenProjectable<T>(
  references: (SpatialReference | SpatialReferenceJSON | null | undefined)[],
  use: () => T,
): T | Promise<Awaited<T>> {
  const unknown = references
    .filter((reference) => reference != null)
    .filter((reference) => !isLoaded(reference))
  return unknown.length ? (load(...unknown).then(use) as Promise<Awaited<T>>) : use()
}
