import type LineString from 'ol/geom/LineString'
import { toLonLat } from 'ol/proj'
import { getDistance } from 'ol/sphere'

const feetOfMile = 5280

/** The length of a line in Web Mercator, measured on a sphere with the earth's radius at the equator. */
export function formatLength(line: LineString): string {
  const places = line.getCoordinates().map((corner) => toLonLat(corner))
  const metres = places
    .slice(1)
    .reduce((sum, place, before) => sum + getDistance(places[before]!, place, 6378137), 0)
  const feet = convertToFeet(metres)
  return feet > feetOfMile ? `${rounded(feet / feetOfMile)} miles` : `${rounded(feet)} ft`
}

export function convertToFeet(metres: number): number {
  return metres * 3.2808
}

function rounded(value: number): number {
  return Math.round(value * 100) / 100
}
