import { contours } from 'd3-contour'
import { breaksOf, type Method } from '../../rules/drawing/breaks'
import { latitudeOf, longitudeOf } from '../images/Frame'
import ServiceFault from '../ServiceFault'
import giStar, { type HotSpot } from './giStar'
import interpolate from './interpolate'
import KdTree, { type Position } from './KdTree'
import addKernel, { type WeightedPoint } from './kernelDensity'
import type { Grid } from './surface'

/** How many of the nearest points an interpolated value depends on. */
const neighborCount = 12
/** The limit for the vertices of a surface's outlines, because the database has to process them. */
const maxVertices = 2_000_000

interface Samples {
  positions: Position[]
  values: number[]
}

/** The density at each cell. */
function densityOf(grid: Grid, points: WeightedPoint[], radius: number): Float64Array {
  const density = new Float64Array(grid.width * grid.height)
  for (const point of points) addKernel(density, grid, point, radius)
  return density
}

/** The average distance from each point to its `count`th nearest neighbor. */
function averageNeighborDistance(positions: Position[], count: number): number {
  const tree = new KdTree(positions)
  const sum = positions.reduce((sum, position) => sum + tree.nearest(position, count + 1).at(-1)!.distance, 0)
  return sum / positions.length
}

function hotSpotsOf({ positions, values }: Samples, radius: number): HotSpot[] {
  const tree = new KdTree(positions)
  const spotAt = giStar(values, (index) => tree.within(positions[index], radius))
  return positions.map((_, index) => spotAt(index))
}

/** Interpolates the values at other points. */
function valuesAt({ positions, values }: Samples, targets: Position[]): number[] {
  const tree = new KdTree(positions)
  return targets.map((target) => interpolate(tree.nearest(target, neighborCount), values))
}

/** Interpolates the values at the center of each cell. */
function surfaceOf(
  { positions, values }: Samples,
  { west, south, cellSize, width, height }: Grid,
): Float64Array {
  const tree = new KdTree(positions)
  return new Float64Array(width * height).map((_, index) => {
    const x = west + ((index % width) + 0.5) * cellSize
    const y = south + (Math.floor(index / width) + 0.5) * cellSize
    return interpolate(tree.nearest([longitudeOf(x), latitudeOf(y)], neighborCount), values)
  })
}

/**
 * Divides the values above a limit into classes. The area of each class, in GeoJSON, includes those of all higher ones.
 */
function classesOf(
  { west, south, cellSize, width, height }: Grid,
  values: Float64Array,
  { method, count, above }: { method: Method; count: number; above: number },
) {
  const sorted = Array.from(values.filter((value) => value > above).sort())
  if (!sorted.length) throw new ServiceFault(400, 'The surface is empty.')
  const ends = breaksOf(sorted, method, count)
  const begins = [sorted[0], ...ends.slice(0, -1)]
  const contourGenerator = contours().size([width, height])
  const cells = Array.from(values)
  let vertexCount = 0
  const areas = begins.map((begin) => {
    const { type, coordinates } = contourGenerator.contour(cells, begin)
    for (const ring of coordinates.flat()) vertexCount += ring.length
    if (vertexCount > maxVertices)
      throw new ServiceFault(400, 'The surface is too detailed. Use larger cells.')
    const projected = coordinates.map((polygon) =>
      polygon.map((ring) => ring.map(([x, y]) => [west + x * cellSize, south + y * cellSize])),
    )
    return JSON.stringify({ type, coordinates: projected })
  })
  return { begins, ends, areas }
}

const handlers = { densityOf, averageNeighborDistance, hotSpotsOf, valuesAt, surfaceOf, classesOf }
export type Handlers = typeof handlers
export default handlers
