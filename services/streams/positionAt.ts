import { toDegrees } from '../database/town'
import type { Observation } from './Stream'

/** A round trip through the town that repeats forever. */
export interface Ride {
  /** In meters from the center of the town. The last corner is the same as the first. */
  corners: [east: number, north: number][]
  /** Meters between stops, which must divide the trip evenly, and the seconds for driving and stopping. */
  stopSpacing: number
  driveSeconds: number
  stopSeconds: number
  /** How far the vehicle is ahead of others on the same trip, in seconds and in stops. */
  secondsAhead?: number
  stopsAhead?: number
}

/** Where a vehicle is at a time, and how fast it's going. */
export default function positionAt(ride: Ride, time: number) {
  const { corners, stopSpacing, driveSeconds, stopSeconds, secondsAhead = 0, stopsAhead = 0 } = ride
  const seconds = time / 1000 + secondsAhead
  const stopCount = Math.floor(seconds / (driveSeconds + stopSeconds))
  const progress = Math.min(1, (seconds % (driveSeconds + stopSeconds)) / driveSeconds)
  // The vehicle accelerates after each stop, and brakes before the next one.
  const distance = (stopCount + stopsAhead + progress * progress * (3 - 2 * progress)) * stopSpacing
  const speed = (6 * progress * (1 - progress) * stopSpacing) / driveSeconds
  const { east, north, heading } = pointAlong(corners, distance % lengthOf(corners))
  const [x, y] = toDegrees(east, north)
  const geometry: Observation['geometry'] = { x, y, spatialReference: { wkid: 4326 } }
  return { geometry, heading, speed: Math.round(speed * 3.6) }
}

/** A clockwise trip around some blocks. */
export function loop(west: number, south: number, east: number, north: number): Ride['corners'] {
  return [
    [west, south],
    [west, north],
    [east, north],
    [east, south],
    [west, south],
  ]
}

export function lengthOf(corners: Ride['corners']): number {
  return corners.reduce((sum, [x, y], index) => {
    const [beforeX, beforeY] = corners[index - 1] ?? [x, y]
    return sum + Math.hypot(x - beforeX, y - beforeY)
  }, 0)
}

function pointAlong(corners: Ride['corners'], distance: number) {
  let remaining = distance
  for (const [index, [x, y]] of corners.entries()) {
    const [toX, toY] = corners[index + 1] ?? [x, y]
    const length = Math.hypot(toX - x, toY - y)
    if (remaining >= length) {
      remaining -= length
      continue
    }
    const fraction = remaining / length
    const heading = Math.round((Math.atan2(toX - x, toY - y) * 180) / Math.PI + 360) % 360
    return { east: x + (toX - x) * fraction, north: y + (toY - y) * fraction, heading }
  }
  return { east: corners[0][0], north: corners[0][1], heading: 0 }
}
