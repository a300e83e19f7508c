import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import type Extent from './Extent'
import { metresPerUnit } from './projection'

/** Of the screen that scales are reckoned for. */
export const pixelsPerMetre = 96 / 0.0254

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

/** Metres of one map unit. */
export function getUnitValueForSR(reference: SpatialReference | SpatialReferenceJSON): number {
  return metresPerUnit(reference)
}

const scaleUtils = { getScale, getExtentForScale, getUnitValueForSR }

export default scaleUtils
