import { contours } from 'd3-contour'
import { breaksOf, type Method } from '../../rules/drawing/breaks'
import { latitudeOf, longitudeOf } from '../images/Frame'
import ServiceFault from '../ServiceFault'
import giStar, { type HotSpot } from './giStar'
import interpolate from './interpolate'
import addHill, { type Weighted } from './kernelDensity'
import Nearness, { type Position } from './Nearness'
import type { Grid } from './surface'

/** How many of the nearest places an interpolated value depends on. */
const neighbours = 12
/** The limit for the vertices of a surface's outlines, because the database has to process them. */
const mostCorners = 2_000_000

interface Measured {
  places: Position[]
  values: number[]
}

/** The density at each cell. */
function densityOf(grid: Grid, points: Weighted[], radius: number): Float64Array {
  const density = new Float64Array(grid.width * grid.height)
  for (const point of points) addHill(density, grid, point, radius)
  return density
}

/** The average distance from each place to its `count`th nearest neighbor. */
function reachOf(places: Position[], count: number): number {
  const nearness = new Nearness(places)
  const sum = places.reduce((sum, place) => sum + nearness.nearest(place, count + 1).at(-1)!.distance, 0)
  return sum / places.length
}

function hotSpotsOf({ places, values }: Measured, reach: number): HotSpot[] {
  const nearness = new Nearness(places)
  const spotAt = giStar(values, (index) => nearness.within(places[index], reach))
  return places.map((_, index) => spotAt(index))
}

/** Interpolates the values at other places. */
function valuesAt({ places, values }: Measured, wanted: Position[]): number[] {
  const nearness = new Nearness(places)
  return wanted.map((place) => interpolate(nearness.nearest(place, neighbours), values))
}

/** Interpolates the values at the center of each cell. */
function surfaceOf({ places, values }: Measured, { west, south, cell, width, height }: Grid): Float64Array {
  const nearness = new Nearness(places)
  return new Float64Array(width * height).map((_, index) => {
    const x = west + ((index % width) + 0.5) * cell
    const y = south + (Math.floor(index / width) + 0.5) * cell
    return interpolate(nearness.nearest([longitudeOf(x), latitudeOf(y)], neighbours), values)
  })
}

/**
 * Divides the values above a limit into classes. The area of each class, in GeoJSON, includes those of all higher ones.
 */
function classesOf(
  { west, south, cell, width, height }: Grid,
  values: Float64Array,
  { method, count, above }: { method: Method; count: number; above: number },
) {
  const counted = Array.from(values.filter((value) => value > above).sort())
  if (!counted.length) throw new ServiceFault(400, 'The surface is empty.')
  const ends = breaksOf(counted, method, count)
  const begins = [counted[0], ...ends.slice(0, -1)]
  const draw = contours().size([width, height])
  const all = Array.from(values)
  let corners = 0
  const areas = begins.map((begin) => {
    const { type, coordinates } = draw.contour(all, begin)
    for (const ring of coordinates.flat()) corners += ring.length
    if (corners > mostCorners) throw new ServiceFault(400, 'The surface is too detailed. Use larger cells.')
    const placed = coordinates.map((polygon) =>
      polygon.map((ring) => ring.map(([x, y]) => [west + x * cell, south + y * cell])),
    )
    return JSON.stringify({ type, coordinates: placed })
  })
  return { begins, ends, areas }
}

const answers = { densityOf, reachOf, hotSpotsOf, valuesAt, surfaceOf, classesOf }
export type Answers = typeof answers
export default answers
