import { Geodesic } from 'geographiclib-geodesic'
import type SpatialReference from '../../SpatialReference'
import type Geometry from '../Geometry'
import type { Position } from '../Geometry'
import { isLoaded, project } from '../projection'
import { signedArea } from '../rings'
import transform from '../transform'
import { worldWidth } from '../worlds'

const { WGS84 } = Geodesic
const geographicSystem = { wkid: 4326 }
/** Square meters. */
const earthArea = 510_065_621_724_088

/** Whether coordinates in this system can be converted to locations on the ground. If not, only its plane is known. */
export function isGeoreferenced(reference: SpatialReference): boolean {
  return reference.isGeographic() || isLoaded(reference)
}

/**
 * Converts a geometry in any system to longitude and latitude. Longitudes continue beyond 180° if the geometry does.
 */
export function toLonLat<T extends Geometry>(geometry: T): T {
  const { spatialReference, type } = geometry
  if (spatialReference.isGeographic()) return geometry
  const lonLatGeometry = project(geometry, geographicSystem)
  if (worldWidth(spatialReference) || type === 'extent') return lonLatGeometry
  let lastX: number | undefined
  return transform(lonLatGeometry, ([x, y]) => {
    lastX = shiftLongitudeNear([x], lastX ?? x)[0]!
    return [lastX, y]
  })
}

/** The distance between two positions in meters. */
export function metersBetween([x1, y1]: Position, [x2, y2]: Position): number {
  return WGS84.Inverse(y1!, x1!, y2!, x2!, Geodesic.DISTANCE).s12!
}

export function pathMeters(path: Position[]): number {
  return path.slice(1).reduce((sum, position, index) => sum + metersBetween(path[index]!, position), 0)
}

/** The area inside a ring in square meters. It is positive for counterclockwise rings. */
export function ringSquareMeters(ring: Position[]): number {
  const polygon = WGS84.Polygon(false)
  for (const [x, y] of ring.slice(0, isClosed(ring) ? -1 : undefined)) polygon.AddPoint(y!, x!)
  const area = polygon.Compute(false, true).area!
  // On a globe, a ring has two insides, and `area` is the smaller one. The ring on the map shows which one is meant.
  return area + earthArea * Math.round(shareOfEarth(ring) - area / earthArea)
}

/** The approximate share of the earth's surface inside a ring on a map. */
function shareOfEarth(ring: Position[]): number {
  const toEqualAreaY = (latitude: number) => Math.sin((latitude * Math.PI) / 180) / 2
  return signedArea(ring.map(([x, y]) => [x! / 360, toEqualAreaY(y!)]))
}

/** The position at a distance and direction from another one. The direction is in degrees clockwise from north. */
export function getDestination([x, y]: Position, azimuth: number, meters: number): Position {
  const { lon2, lat2 } = WGS84.Direct(y!, x!, azimuth, meters)
  return [lon2!, lat2!]
}

/** The distance and direction from one position to another. */
export function getDistanceAndAzimuth(
  [x1, y1]: Position,
  [x2, y2]: Position,
): { meters: number; azimuth: number } {
  const { s12, azi1 } = WGS84.Inverse(y1!, x1!, y2!, x2!)
  return { meters: s12!, azimuth: azi1! }
}

/** The shortest path on the ground, with corners at most `step` meters apart. Longitudes continue beyond 180°. */
export function findShortestPath(path: Position[], step: number): Position[] {
  const result: Position[] = path.slice(0, 1)
  for (let index = 1; index < path.length; index++) {
    const [from, to] = [path[index - 1]!, path[index]!]
    const { meters, azimuth } = getDistanceAndAzimuth(from, to)
    const count = Math.min(10_000, Math.ceil(meters / step))
    for (let i = 1; i < count; i++)
      result.push(shiftLongitudeNear(getDestination(from, azimuth, (meters * i) / count), result.at(-1)![0]!))
    result.push(shiftLongitudeNear(to, result.at(-1)![0]!))
  }
  return result
}

/** The same position, with a longitude at most 180° from another one. */
export function shiftLongitudeNear([x, y, ...rest]: Position, longitude: number): Position {
  return [x! - 360 * Math.round((x! - longitude) / 360), y!, ...rest]
}

function isClosed(ring: Position[]): boolean {
  const [first, last] = [ring[0], ring.at(-1)]
  return ring.length > 1 && first![0] === last![0] && first![1] === last![1]
}
