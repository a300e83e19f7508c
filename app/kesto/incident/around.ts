import bufferAside from 'corvane/geometry/bufferAside'
import type Geometry from 'corvane/geometry/Geometry'
import { geodesicBuffer } from 'corvane/geometry/geometryEngine'
import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import Polyline from 'corvane/geometry/Polyline'
import type { Unit } from 'corvane/geometry/unitCodes'

/** With more corners than this, calculating the area around them would block the page. */
const many = 1000

/** Calculates the area within a distance. For a long outline, this happens in the background. */
export async function surveyAround(
  place: Geometry,
  length: number,
  unit: Unit,
  signal: AbortSignal,
): Promise<Polygon | null> {
  return isLong(place) ? bufferAside(place, length, unit, signal) : geodesicBuffer(place, length, unit)
}

export function isLong(place: Geometry): boolean {
  const paths = place instanceof Polygon ? place.rings : place instanceof Polyline ? place.paths : []
  return paths.reduce((sum, path) => sum + path.length, 0) > many
}

/** The point where a geometry is marked, and that directions lead to. */
export function middleOf(geometry: Geometry): Point {
  return geometry instanceof Point ? geometry : geometry.getExtent()!.getCenter()
}
