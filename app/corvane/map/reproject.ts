import type Extent from '../geometry/Extent'
import type { PointJSON } from '../geometry/Geometry'
import Point from '../geometry/Point'
import { isLoaded, load, project } from '../geometry/projection'
import { joinAtDateLine } from '../geometry/worlds'
import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'

/** Converts an extent to another coordinate system, in one piece even if it crosses the date line. */
export function convertExtent(extent: Extent, reference: SpatialReference): Extent {
  const joinedExtent = joinAtDateLine(extent)
  return extent.spatialReference.equals(reference) ? joinedExtent : project(joinedExtent, reference)
}

/** Converts a point to another coordinate system. A pair contains longitude and latitude. */
export function convertPoint(
  point: Point | PointJSON | [number, number],
  reference: SpatialReference,
): { x: number; y: number } {
  const source = point instanceof Point ? point : new Point(point as PointJSON)
  return source.spatialReference.equals(reference) ? source : project(source, reference)
}

/** Runs `action` at once if the coordinate systems are loaded, or else as soon as they are. */
export function whenProjectable<T>(
  references: (SpatialReference | SpatialReferenceJSON | null | undefined)[],
  action: () => T,
): T | Promise<Awaited<T>> {
  const missing = references
    .filter((reference) => reference != null)
    .filter((reference) => !isLoaded(reference))
  return missing.length ? (load(...missing).then(action) as Promise<Awaited<T>>) : action()
}
