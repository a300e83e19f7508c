/*
 * Builds the request for one point and returns it unawaited, so that the caller can cancel it.
 */
import config from 'corvane/config'
import type Geometry from 'corvane/geometry/Geometry'
import type Point from 'corvane/geometry/Point'
import type { CancellablePromise } from 'corvane/request'
import SpatialReference from 'corvane/SpatialReference'
import ProjectParameters from 'corvane/tasks/ProjectParameters'
import type { SystemItem } from './SystemMenu'

/** Converts a point to another system with the geometry service. */
export default function projectPoint(
  point: Point,
  { wkid, tfWkid, forward, options }: Pick<SystemItem, 'wkid' | 'tfWkid' | 'forward' | 'options'>,
): CancellablePromise<Geometry[]> {
  const service = config.defaults.geometryService
  if (!service) throw new Error('No geometry service is configured.')
  const parameters = new ProjectParameters()
  parameters.geometries = [point.normalize()]
  const needsDegrees = options.isProjectedCS && options.isGeographicUnit
  // To get degrees for a projected system, ask for its geographic system instead. With `wkid`
  // 32631 and `spheroidCS` 4326, an angular unit requests 4326, and meters request 32631. Without
  // a `spheroidCS`, `wkid` is used.
  parameters.outSR = new SpatialReference((needsDegrees && options.spheroidCS) || wkid)
  if (tfWkid) {
    parameters.transformation = { wkid: tfWkid }
    parameters.transformForward = forward
  }
  return service.project(parameters)
}
