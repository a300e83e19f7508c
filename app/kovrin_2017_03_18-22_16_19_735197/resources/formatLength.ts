import type LineString from 'ol/geom/LineString'
import { toLonLat } from 'ol/proj'
import { getDistance } from 'ol/sphere'

const feetPerMile = 5280

/** The length of a line in Web Mercator, measured on a sphere with the earth's radius at the equator. */
export function formatLength(line: LineString): string {
  const points = line.getCoordinates().map((corner) => toLonLat(corner))
  const meters = points.slice(1).reduce((sum, point, i) => sum + getDistance(points[i]!, point, 6378137), 0)
  const feet = convertToFeet(meters)
  return feet > feetPerMile ? `${round(feet / feetPerMile)} miles` : `${round(feet)} ft`
}

export function convertToFeet(meters: number): number {
  return meters * 3.2808
}

function round(value: number): number {
  return Math.round(value * 100) / 100
}
