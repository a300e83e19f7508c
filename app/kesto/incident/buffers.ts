import bufferInWorker from 'corvane/geometry/bufferInWorker'
import type Geometry from 'corvane/geometry/Geometry'
import { geodesicBuffer } from 'corvane/geometry/geometryEngine'
import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import Polyline from 'corvane/geometry/Polyline'
import type { Unit } from 'corvane/geometry/unitCodes'

/** With more corners than this, calculating the area around them would block the page. */
const maxVertices = 1000

/** Calculates the area within a distance. For a long outline, this happens in the background. */
export async function createBuffer(
  geometry: Geometry,
  distance: number,
  unit: Unit,
  signal: AbortSignal,
): Promise<Polygon | null> {
  return isComplex(geometry)
    ? bufferInWorker(geometry, distance, unit, signal)
    : geodesicBuffer(geometry, distance, unit)
}

export function isComplex(geometry: Geometry): boolean {
  const paths =
    geometry instanceof Polygon ? geometry.rings : geometry instanceof Polyline ? geometry.paths : []
  return paths.reduce((sum, path) => sum + path.length, 0) > maxVertices
}

/** The point where a geometry is marked, and that directions lead to. */
export function centerOf(geometry: Geometry): Point {
  return geometry instanceof Point ? geometry : geometry.getExtent()!.getCenter()
}
