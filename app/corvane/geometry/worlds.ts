import type SpatialReference from '../SpatialReference'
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
