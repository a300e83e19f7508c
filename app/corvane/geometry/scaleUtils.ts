import isInScale from 'rules/scales/isInScale'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import type Extent from './Extent'
import { mappingBetween, metersPerUnit } from './projection'
import { worldWidth } from './worlds'

/** For a screen with 96 pixels per inch, which scales refer to. */
export const pixelsPerMeter = 96 / 0.0254

export { isInScale }

const wgs84 = new SpatialReference(4326)

interface MapView {
  extent: Extent
  /** Pixels. */
  width: number
}

/** The denominator of a map's scale, or of the scale at which an extent is `width` pixels wide. */
export function getScale(view: MapView | Extent, width?: number): number {
  const extent = 'extent' in view ? view.extent : view
  const pixels = 'extent' in view ? view.width : width!
  return (extent.getWidth() / pixels) * metersPerUnit(extent.spatialReference) * pixelsPerMeter
}

/**
 * The scale on the ground at the center of a map. `getScale` returns the scale at the equator, but web Mercator draws
 * Oslo twice as large.
 */
export function getGroundScale(map: MapView): number {
  const { extent } = map
  const { x, y } = extent.getCenter()
  const horizontal = groundFactorAt([x, y], [1, 0], extent)
  const vertical = groundFactorAt([x, y], [0, 1], extent)
  // On a map in degrees, only distances from north to south are what people expect.
  const factor = extent.spatialReference.isGeographic() ? vertical : Math.sqrt(horizontal * vertical)
  return getScale(map) * (factor || 1)
}

/** The extent that the map shows at another scale, with the same center. */
export function getExtentForScale(map: MapView, scale: number): Extent {
  return map.extent.expand(scale / getScale(map))
}

/** Meters on the ground across an extent. `topFraction` is the distance from its top, from 0 to 1. */
export function metersAcross(extent: Extent, topFraction: number): number {
  // If a map shows more than the world, the world's edge is the nearest location on the ground.
  const edge = worldWidth(extent.spatialReference) / 2 || Number.POSITIVE_INFINITY
  const y = Math.min(edge, Math.max(-edge, extent.ymax - topFraction * extent.getHeight()))
  const width = extent.getWidth() * metersPerUnit(extent.spatialReference)
  return width * groundFactorAt([extent.getCenter().x, y], [1, 0], extent)
}

/** How many meters on the ground one meter on the map's plane is, at a location and in a direction. */
function groundFactorAt([x, y]: [number, number], [dx, dy]: [number, number], extent: Extent): number {
  const { spatialReference } = extent
  const toDegrees = mappingBetween(spatialReference, wgs84)
  if (!toDegrees) return 1
  const step = extent.getWidth() / 1e4
  const [west, south] = toDegrees([x - step * dx, y - step * dy])
  const [east, north] = toDegrees([x + step * dx, y + step * dy])
  const metersPerDegree = metersOfDegree((south + north) / 2)
  // The date line may be between the two points.
  const longitudeSpan = east - west - 360 * Math.round((east - west) / 360)
  const meters = Math.hypot(longitudeSpan * metersPerDegree.east, (north - south) * metersPerDegree.north)
  return Number.isNaN(meters) ? 1 : meters / (2 * step * metersPerUnit(spatialReference))
}

/** Meters per degree at a latitude, on the ellipsoid. */
function metersOfDegree(latitude: number): { east: number; north: number } {
  if (Math.abs(latitude) > 90) return { east: 0, north: 0 }
  const [radius, eccentricitySquared] = [6_378_137, 0.00669437999014]
  const angle = (latitude * Math.PI) / 180
  const denominator = 1 - eccentricitySquared * Math.sin(angle) ** 2
  const degree = (radius * Math.PI) / 180 / Math.sqrt(denominator)
  return { east: degree * Math.cos(angle), north: (degree * (1 - eccentricitySquared)) / denominator }
}

/** Meters per map unit. */
export function getUnitValueForSR(reference: SpatialReference | SpatialReferenceJSON): number {
  return metersPerUnit(reference)
}

const scaleUtils = { getScale, getGroundScale, getExtentForScale, getUnitValueForSR }

export default scaleUtils
