import isInScale from 'rules/scales/isInScale'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import type Extent from './Extent'
import { mappingBetween, metresPerUnit } from './projection'
import { worldWidth } from './worlds'

/** Of the screen that scales are reckoned for. */
export const pixelsPerMetre = 96 / 0.0254

export { isInScale }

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
  const { x, y } = extent.getCenter()
  const across = lengthAt([x, y], [1, 0], extent)
  const along = lengthAt([x, y], [0, 1], extent)
  // Degrees are as far apart as people think from north to south alone.
  const length = extent.spatialReference.isGeographic() ? along : Math.sqrt(across * along)
  return getScale(map) * (length || 1)
}

/** The extent around the map's centre that it shows at a scale. */
export function getExtentForScale(map: MapView, scale: number): Extent {
  return map.extent.expand(scale / getScale(map))
}

/** Metres on the ground from one side of an extent to the other, at a height counted from its top, 0 to 1. */
export function metresAcross(extent: Extent, below: number): number {
  // A map that is zoomed far out shows more than the world, whose edge is the nearest ground there.
  const edge = worldWidth(extent.spatialReference) / 2 || Number.POSITIVE_INFINITY
  const y = Math.min(edge, Math.max(-edge, extent.ymax - below * extent.getHeight()))
  const width = extent.getWidth() * metresPerUnit(extent.spatialReference)
  return width * lengthAt([extent.getCenter().x, y], [1, 0], extent)
}

/** Metres on the ground of a metre on the map's plane, at a place and in a direction. */
function lengthAt([x, y]: [number, number], [dx, dy]: [number, number], extent: Extent): number {
  const { spatialReference } = extent
  const toWorld = mappingBetween(spatialReference, world)
  if (!toWorld) return 1
  const step = extent.getWidth() / 1e4
  const [west, south] = toWorld([x - step * dx, y - step * dy])
  const [east, north] = toWorld([x + step * dx, y + step * dy])
  const degree = metresOfDegree((south + north) / 2)
  // The date line may lie between the two.
  const turn = east - west - 360 * Math.round((east - west) / 360)
  const metres = Math.hypot(turn * degree.east, (north - south) * degree.north)
  return Number.isNaN(metres) ? 1 : metres / (2 * step * metresPerUnit(spatialReference))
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
