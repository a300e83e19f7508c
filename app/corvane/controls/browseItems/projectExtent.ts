import config from '../../config'
import Extent from '../../geometry/Extent'
import Point from '../../geometry/Point'
import { lngLatToXY, webMercatorToGeographic } from '../../geometry/webMercatorUtils'
import { joined } from '../../geometry/worlds'
import SpatialReference, { type SpatialReferenceJSON } from '../../SpatialReference'
import ProjectParameters from '../../tasks/ProjectParameters'

/** Web Mercator ends before the poles. */
const northernmost = 89.99

/** Converts an extent to another coordinate system. The result is a list with one entry. */
export default async function projectExtent(
  extent: Extent,
  target: SpatialReference | SpatialReferenceJSON,
): Promise<(Extent | Point)[]> {
  const reference = SpatialReference.from(target)
  const { spatialReference: own, xmin, ymin, xmax, ymax } = extent
  if (own.wkid === 4326 && reference.isWebMercator()) {
    const low = lngLatToXY(xmin, Math.max(ymin, -northernmost))
    const high = lngLatToXY(xmax, Math.min(ymax, northernmost))
    return [joined(new Extent(...low, ...high, reference))]
  }
  if (own.isWebMercator() && reference.wkid === 4326) return [joined(webMercatorToGeographic(extent))]

  const service = config.defaults.geometryService
  if (!service) throw new Error('There is no geometry service to project this extent.')
  const parameters = Object.assign(new ProjectParameters(), { geometries: [extent], outSR: reference })
  const answer = (await service.project(parameters)) as (Extent | Point)[]
  const [first] = answer
  const numbers =
    first instanceof Extent
      ? [first.xmin, first.ymin, first.xmax, first.ymax]
      : first instanceof Point
        ? [first.x, first.y]
        : [Number.NaN]
  if (numbers.every(Number.isFinite)) return answer
  throw new Error('This extent is outside the other coordinate system.')
}
