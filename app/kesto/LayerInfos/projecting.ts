import config from 'corvane/config'
import type Geometry from 'corvane/geometry/Geometry'
import { geographicToWebMercator, webMercatorToGeographic } from 'corvane/geometry/webMercatorUtils'
import type CorvaneMap from 'corvane/map'
import type GeometryService from 'corvane/tasks/GeometryService'
import ProjectParameters from 'corvane/tasks/ProjectParameters'

/** A geometry in the map's reference system, in a list of one; only unusual pairs of systems ask the geometry service. */
export async function projectToMap<T extends Geometry>(
  geometry: T,
  { spatialReference }: CorvaneMap,
): Promise<T[]> {
  const from = geometry.spatialReference
  if (spatialReference.equals(from)) return [geometry]
  if (spatialReference.isWebMercator() && from.wkid === 4326) return [geographicToWebMercator(geometry) as T]
  if (spatialReference.wkid === 4326 && from.isWebMercator()) return [webMercatorToGeographic(geometry) as T]
  const service = config.defaults.geometryService as GeometryService | undefined
  if (!service) throw new Error('There is no geometry service to project with.')
  const parameters = new ProjectParameters()
  parameters.geometries = [geometry]
  parameters.outSR = spatialReference
  return (await service.project(parameters)) as T[]
}
