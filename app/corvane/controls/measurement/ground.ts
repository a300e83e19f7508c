import config from '../../config'
import type Geometry from '../../geometry/Geometry'
import { geodesicDensify, geodesicLengths } from '../../geometry/geodesicUtils'
import { geodesicArea, simplify } from '../../geometry/geometryEngine'
import type Point from '../../geometry/Point'
import type Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'
import { isLoaded, project } from '../../geometry/projection'
import type SpatialReference from '../../SpatialReference'
import AreasAndLengthsParameters from '../../tasks/AreasAndLengthsParameters'
import GeometryService from '../../tasks/GeometryService'
import LengthsParameters from '../../tasks/LengthsParameters'
import ProjectParameters from '../../tasks/ProjectParameters'
import units from '../../units'

/** The distance in meters between vertices that are added to a side. In between, it looks straight. */
const maxSegmentLength = 20_000

/**
 * Makes all sides follow the shortest path on the ground. The result is in `reference`, the map's coordinate system.
 */
export function toGeodesic<T extends Polyline | Polygon>(geometry: T, reference: SpatialReference): T {
  if (!isLoaded(reference)) return geometry
  return project(geodesicDensify(geometry as Geometry, maxSegmentLength), reference) as T
}

/**
 * The length in miles or the area in acres, or 0 if only the geometry service may know the coordinate system. If an
 * outline crosses itself, each part counts.
 */
export function measureSize(geometry: Polyline | Polygon): number {
  if (!isLoaded(geometry.spatialReference)) return 0
  if (geometry instanceof Polyline) return geodesicLengths([geometry], units.MILES)[0]!
  // `toGeodesic` continues coordinates beyond the date line, which keeps the outline in one piece.
  const simplified = simplify(toGeodesic(geometry, geometry.spatialReference))
  return simplified ? geodesicArea(simplified, units.ACRES) : 0
}

/** Whether the geometry service measures on this map, because it is more precise for national coordinate systems. */
export function needsGeometryService(reference: SpatialReference): boolean {
  return !reference.isWebMercator() && !reference.isGeographic()
}

/** Like `measureSize`, but calculated by the geometry service. */
export async function requestSize(service: GeometryService, geometry: Polyline | Polygon): Promise<number> {
  if (geometry instanceof Polyline) {
    const { lengths } = await service.lengths(
      Object.assign(new LengthsParameters(), {
        polylines: [geometry],
        lengthUnit: GeometryService.UNIT_STATUTE_MILE,
        calculationType: 'geodesic',
      }),
    )
    return lengths[0]!
  }
  const { areas } = await service.areasAndLengths(
    Object.assign(new AreasAndLengthsParameters(), {
      polygons: [simplify(geometry)],
      areaUnit: GeometryService.UNIT_ACRES,
      calculationType: 'geodesic',
    }),
  )
  return Math.abs(areas[0]!)
}

/** Converts a point to WGS 84, with the geometry service if the page might be inaccurate. */
export async function convertToDegrees(point: Point): Promise<Point> {
  const { spatialReference } = point
  if (spatialReference.wkid === 4326 || spatialReference.isWebMercator()) return projectToDegrees(point)
  const service = config.defaults.geometryService
  if (!service) return projectToDegrees(point)
  const parameters = new ProjectParameters()
  parameters.geometries = [point.normalize()]
  parameters.outSR = { wkid: 4326 }
  const [converted] = (await service.project(parameters)) as Point[]
  return converted!
}

/** Converts a point in degrees to text in one of the geometry service's formats, such as "corvaneMGRS". */
export async function requestCoordinateText({ x, y }: Point, format: string): Promise<string> {
  const [text] = await config.defaults.geometryService!.toGeoCoordinateString({
    sr: { wkid: 4326 },
    coordinates: [[x, y]],
    conversionType: format.replace('corvane', ''),
  })
  if (!text) throw new Error(`The geometry service has no ${format} for ${x}, ${y}.`)
  return text
}

export function projectToDegrees(point: Point): Point {
  return project(point.normalize(), { wkid: 4326 })
}
