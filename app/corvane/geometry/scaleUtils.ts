import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import type Extent from './Extent'
import Point from './Point'
import { mappingBetween, metresPerUnit } from './projection'

/** Of the screen that scales are reckoned for. */
export const pixelsPerMetre = 96 / 0.0254

const world = new SpatialReference(4326)

interface MapView {
  extent: Extent
  /** Pixels. */
  width: number
}

/** The denominator of the scale at which a map stands, or an extent fills a width of pixels. */
export function getScale(view: MapView | Extent, width?: number): number {
  const extent = 'extent' in view ? view.extent : view
  const pixels = 'extent' in view ? view.width : width!
  return (extent.getWidth() / pixels) * metresPerUnit(extent.spatialReference) * pixelsPerMetre
}

/**
 * The scale that a ruler finds on the ground in the middle of a map. The map's own is that of the equator: web Mercator
 * draws Oslo twice as large.
 */
export function getGroundScale(map: MapView): number {
  const { extent } = map
  const { spatialReference: reference } = extent
  const [there, back] = [mappingBetween(reference, world), mappingBetween(world, reference)]
  const [longitude, latitude] =
    there?.([(extent.xmin + extent.xmax) / 2, (extent.ymin + extent.ymax) / 2]) ?? []
  if (!back || longitude === undefined || !(Math.abs(latitude!) < 89.9)) return getScale(map)
  const step = 0.001
  const drawn = (east: number, north: number) => {
    const [from, to] = [-step, step].map((way) => back([longitude + way * east, latitude! + way * north]))
    return Math.hypot(to![0] - from![0], to![1] - from![1]) * metresPerUnit(reference)
  }
  const { east, north } = metresOfDegree(latitude!)
  const [wide, tall] = [drawn(1, 0) / (2 * step * east), drawn(0, 1) / (2 * step * north)]
  // Degrees are as far apart as people think from north to south alone.
  const stretch = reference.isGeographic() ? tall : Math.sqrt(wide * tall)
  return Number.isFinite(stretch) ? getScale(map) / stretch : getScale(map)
}

/** The extent around the map's centre that it shows at a scale. */
export function getExtentForScale(map: MapView, scale: number): Extent {
  return map.extent.expand(scale / getScale(map))
}

/**
 * Whether a scale lies between two denominators, 0 being no limit. Servers round the same scale each in their own
 * way; that keeps no layer from showing at its last level.
 */
export function isInScale(
  scale: number,
  { minScale, maxScale }: { minScale?: number; maxScale?: number },
): boolean {
  return (!minScale || scale <= minScale * 1.00001) && (!maxScale || scale >= maxScale * 0.99999)
}

/** Metres on the ground from one side of an extent to the other, at a height counted from its top, 0 to 1. */
export function metresAcross(extent: Extent, below: number): number {
  const { xmin, xmax, ymax, spatialReference } = extent
  if (!spatialReference.isWebMercator() && !spatialReference.isGeographic())
    return extent.getWidth() * metresPerUnit(spatialReference)
  const y = ymax - below * extent.getHeight()
  const [west, east] = [xmin, xmax].map((x) => new Point(x, y, spatialReference))
  return (east!.getLongitude() - west!.getLongitude()) * metresOfDegree(west!.getLatitude()).east
}

/** How long a degree is at a latitude, on the ellipsoid. */
function metresOfDegree(latitude: number): { east: number; north: number } {
  if (Math.abs(latitude) > 90) return { east: 0, north: 0 }
  const [radius, eccentricity] = [6_378_137, 0.00669437999014]
  const angle = (latitude * Math.PI) / 180
  const flat = 1 - eccentricity * Math.sin(angle) ** 2
  const degree = (radius * Math.PI) / 180 / Math.sqrt(flat)
  return { east: degree * Math.cos(angle), north: (degree * (1 - eccentricity)) / flat }
}

/** Metres of one map unit. */
export function getUnitValueForSR(reference: SpatialReference | SpatialReferenceJSON): number {
  return metresPerUnit(reference)
}

const scaleUtils = { getScale, getGroundScale, getExtentForScale, getUnitValueForSR }

export default scaleUtils
