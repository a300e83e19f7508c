import type SpatialReference from '../SpatialReference'
import type Extent from './Extent'
import { earthRadius } from './mercator'

/** The width of the world on a map that can repeat it, or 0 on other maps. */
export function worldWidth(reference: SpatialReference): number {
  if (reference.isWebMercator()) return 2 * Math.PI * earthRadius
  return reference.isGeographic() ? 360 : 0
}

/** The copy of the world that a coordinate is in. 0 is the one around the prime meridian. */
export function worldIndexOf(x: number, width: number): number {
  return Math.floor((x + width / 2) / width)
}

/** Moves an extent by whole worlds, until its center is in the range of coordinates that services know. */
export function moveToMainWorld(extent: Extent): Extent {
  const width = worldWidth(extent.spatialReference)
  return width ? extent.offset(-worldIndexOf(extent.getCenter().x, width) * width, 0) : extent
}

/**
 * If an extent crosses the date line, its east end may be west of its west end. This moves the smaller piece next to
 * the larger one.
 */
export function joinAtDateLine(extent: Extent): Extent {
  const { xmin, ymin, xmax, ymax, spatialReference } = extent
  const width = worldWidth(spatialReference)
  if (!width || !(xmin > xmax)) return extent
  const isMostlyEast = width / 2 - xmin > xmax + width / 2
  const [west, east] = isMostlyEast ? [xmin, xmax + width] : [xmin - width, xmax]
  return extent.getExtent().update(west, ymin, east, ymax)
}

/** A part of a view that lies in one copy of the world. */
export interface WorldPart {
  /** In the normal range of coordinates. */
  xmin: number
  xmax: number
  /** The distance between the left edges of the view and this part, in map units. */
  offset: number
}

/** Splits a view at the edges of the world's copies. If `width` is 0, the map doesn't repeat the world. */
export function worldParts(xmin: number, xmax: number, width: number): WorldPart[] {
  if (!width) return [{ xmin, xmax, offset: 0 }]
  const worldLeft = -width / 2
  const parts: WorldPart[] = []
  for (let world = Math.floor((xmin - worldLeft) / width); worldLeft + world * width < xmax; world++) {
    const left = Math.max(xmin, worldLeft + world * width)
    const right = Math.min(xmax, worldLeft + (world + 1) * width)
    // Ignore slivers that are caused by rounding.
    if (right - left > width * 1e-9)
      parts.push({ xmin: left - world * width, xmax: right - world * width, offset: left - xmin })
  }
  return parts
}
