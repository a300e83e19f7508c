import { forward } from 'mgrs'

/**
 * The letters of the squares in the polar areas, from left to right and from bottom to top. I and O are left out,
 * because they look like digits.
 */
const columns = { west: 'JKLPQRSTUXYZ', east: 'ABCFGHJKLPQR' }
const rows = 'ABCDEFGHJKLMNPQRSTUVWXYZ'
const square = 100_000
/** The pole's easting and northing in its own grid. */
const pole = 2_000_000

/** The grid reference of a WGS 84 location: its zone, its square, and the meters east and north within the square. */
export default function gridReference(longitude: number, latitude: number): string[] {
  const turned = ((((longitude + 180) % 360) + 360) % 360) - 180
  // The zones end where the two polar areas begin.
  if (latitude >= 84 || latitude < -80) return polarReference(turned, latitude)
  const [, zone, letters, east, north] = /^(\d+[A-Z])([A-Z]{2})(\d{5})(\d{5})$/.exec(
    forward([turned, latitude], 5),
  )!
  return [zone!.padStart(3, '0'), letters!, east!, north!]
}

function polarReference(longitude: number, latitude: number): string[] {
  const isNorth = latitude > 0
  const distance = distanceFromPole(Math.abs(latitude))
  const angle = (longitude * Math.PI) / 180
  const east = pole + distance * Math.sin(angle)
  const north = pole + distance * Math.cos(angle) * (isNorth ? -1 : 1)

  const isEast = east >= pole
  const area = isNorth ? (isEast ? 'Z' : 'Y') : isEast ? 'B' : 'A'
  const column = columns[isEast ? 'east' : 'west'][squaresFrom(isEast ? pole : 800_000, east)]!
  const row = rows[squaresFrom(isNorth ? 1_300_000 : 800_000, north)]!
  return [area, column + row, metresIn(east), metresIn(north)]
}

/** The distance in a polar stereographic projection on WGS 84, with the scale that the grid has at the pole. */
function distanceFromPole(latitude: number): number {
  const [radius, flattening, scale] = [6_378_137, 1 / 298.257223563, 0.994]
  const e = Math.sqrt(flattening * (2 - flattening))
  const sine = Math.sin((latitude * Math.PI) / 180)
  const half = Math.tan(((90 - latitude) * Math.PI) / 360)
  const stretch = Math.sqrt((1 + e) ** (1 + e) * (1 - e) ** (1 - e))
  return ((2 * radius * scale) / stretch) * half * ((1 + e * sine) / (1 - e * sine)) ** (e / 2)
}

function squaresFrom(start: number, value: number): number {
  return Math.floor((value - start) / square)
}

function metresIn(value: number): string {
  return String(Math.floor(value % square)).padStart(5, '0')
}
