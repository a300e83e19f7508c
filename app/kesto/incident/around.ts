import type Geometry from 'corvane/geometry/Geometry'
import { buffer, distance, geodesicBuffer } from 'corvane/geometry/geometryEngine'
import Point from 'corvane/geometry/Point'
import type Polygon from 'corvane/geometry/Polygon'
import { project } from 'corvane/geometry/projection'
import type { Unit } from 'corvane/geometry/unitCodes'
import { worldWidth } from 'corvane/geometry/worlds'

const degrees = { wkid: 4326 }

/** The area within a distance: on the ground where the map's plane has no true lengths. */
export function areaAround(place: Geometry, length: number, unit: Unit): Polygon | null {
  return (worldWidth(place.spatialReference) ? geodesicBuffer : buffer)(place, length, unit)
}

/** Measures how far many geometries are from one. */
export function distancesFrom(place: Geometry, unit: Unit): (other: Geometry) => number {
  const from = worldWidth(place.spatialReference) ? project(place, degrees) : place
  return (other) => distance(from, other, unit)
}

/** Where something is marked, and where ways lead to. */
export function middleOf(geometry: Geometry): Point {
  return geometry instanceof Point ? geometry : geometry.getExtent()!.getCenter()
}
