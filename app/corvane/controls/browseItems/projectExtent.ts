import config from '../../config'
import Extent from '../../geometry/Extent'
import Point from '../../geometry/Point'
import { lngLatToXY, webMercatorToGeographic } from '../../geometry/webMercatorUtils'
import { joinAtDateLine } from '../../geometry/worlds'
import SpatialReference, { type SpatialReferenceJSON } from '../../SpatialReference'
import ProjectParameters from '../../tasks/ProjectParameters'

/** Web Mercator ends before the poles. */
const maxLatitude = 89.99

/** Converts an extent to another coordinate system. The result is a list with one entry. */
export default async function projectExtent(
  extent: Extent,
  target: SpatialReference | SpatialReferenceJSON,
): Promise<(Extent | Point)[]> {
  const reference = SpatialReference.from(target)
  const { spatialReference: source, xmin, ymin, xmax, ymax } = extent
  if (source.wkid === 4326 && reference.isWebMercator()) {
    const low = lngLatToXY(xmin, Math.max(ymin, -maxLatitude))
    const high = lngLatToXY(xmax, Math.min(ymax, maxLatitude))
    return [joinAtDateLine(new Extent(...low, ...high, reference))]
  }
  if (source.isWebMercator() && reference.wkid === 4326)
    return [joinAtDateLine(webMercatorToGeographic(extent))]

  const service = config.defaults.geometryService
  if (!service) throw new Error('There is no geometry service to project this extent.')
  const parameters = Object.assign(new ProjectParameters(), { geometries: [extent], outSR: reference })
  const projected = (await service.project(parameters)) as (Extent | Point)[]
  const [first] = projected
  const coordinates =
    first instanceof Extent
      ? [first.xmin, first.ymin, first.xmax, first.ymax]
      : first instanceof Point
        ? [first.x, first.y]
        : [Number.NaN]
  if (coordinates.every(Number.isFinite)) return projected
  throw new Error('This extent is outside the other coordinate system.')
}
