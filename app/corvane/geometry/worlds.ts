import type SpatialReference from '../SpatialReference'
import type Extent from './Extent'
import { radius } from './mercator'

/** How wide the world is on a map that repeats it; 0 where it doesn't. */
export function worldWidth(reference: SpatialReference): number {
  if (reference.isWebMercator()) return 2 * Math.PI * radius
  return reference.isGeographic() ? 360 : 0
}

/** The copy of the world that a coordinate lies in: 0 is the one around the prime meridian. */
export function copyOf(x: number, width: number): number {
  return Math.floor((x + width / 2) / width)
}

/** An extent beyond the date line, moved by whole worlds until its middle lies in the one that services know. */
export function inOneWorld(extent: Extent): Extent {
  const width = worldWidth(extent.spatialReference)
  return width ? extent.offset(-copyOf(extent.getCenter().x, width) * width, 0) : extent
}

/**
 * An extent over the date line may be told with its east end west of its west end. Then its smaller piece is carried
 * across to the larger one.
 */
export function joined(extent: Extent): Extent {
  const { xmin, ymin, xmax, ymax, spatialReference } = extent
  const width = worldWidth(spatialReference)
  if (!width || !(xmin > xmax)) return extent
  const isMoreInTheEast = width / 2 - xmin > xmax + width / 2
  const [west, east] = isMoreInTheEast ? [xmin, xmax + width] : [xmin - width, xmax]
  return extent.getExtent().update(west, ymin, east, ymax)
}

/** A part of a view that lies in one copy of the world. */
export interface WorldPart {
  /** In the coordinates of the one real world. */
  xmin: number
  xmax: number
  /** How far its left edge lies from the view's, in map units. */
  offset: number
}

/** Cuts a view at the edges of the world's copies. A `width` of 0 means a world that doesn't go round. */
export function worldParts(xmin: number, xmax: number, width: number): WorldPart[] {
  if (!width) return [{ xmin, xmax, offset: 0 }]
  const worldLeft = -width / 2
  const parts: WorldPart[] = []
  for (let turn = Math.floor((xmin - worldLeft) / width); worldLeft + turn * width < xmax; turn++) {
    const left = Math.max(xmin, worldLeft + turn * width)
    const right = Math.min(xmax, worldLeft + (turn + 1) * width)
    // A sliver of rounding is no part.
    if (right - left > width * 1e-9)
      parts.push({ xmin: left - turn * width, xmax: right - turn * width, offset: left - xmin })
  }
  return parts
}
