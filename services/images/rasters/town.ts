import addTo from '../../addTo'
import { type Building, createBuildings, footprintOf } from '../../database/tables/buildings'
import {
  type Block,
  blockSize,
  createBlocks,
  createStreets,
  toDegrees,
  toMeters,
  townSize,
} from '../../database/town'
import type { Box } from '../../maps/readMap'
import { xOf, yOf } from '../Frame'

/** The height of a story in meters, including its floor. */
export const storyHeight = 3.4
/** Widths of roadways in meters. */
export const roadWidths = { arterial: 14, collector: 11, local: 8 }
const halfStreetWidth = 10

export type Cover = 'street' | 'building' | 'garden' | 'paved' | 'park' | 'field'

export interface PlacedBuilding extends ReturnType<typeof footprintOf> {
  building: Building
}

interface TownPlan {
  blocks: Map<string, Block>
  /** Buildings by block. */
  houses: Map<string, PlacedBuilding[]>
  /** Half the widths of the roadways west of each column of blocks and south of each row. */
  westHalfWidths: number[]
  southHalfWidths: number[]
}

let cachedPlan: TownPlan | undefined

/** The layout of the sample town, from its streets, lots, and buildings. */
function getPlan(): TownPlan {
  if (cachedPlan) return cachedPlan
  const houses = new Map<string, PlacedBuilding[]>()
  for (const building of createBuildings()) {
    const { west, south } = building.lot
    addTo(houses, keyOf(west, south), { building, ...footprintOf(building) })
  }
  const allStreets = createStreets()
  const halfWidths = (isEastWest: boolean) =>
    allStreets
      .filter(({ from, to }) => (from[1] === to[1]) === isEastWest)
      .map(({ kind }) => roadWidths[kind] / 2)
  cachedPlan = {
    houses,
    blocks: new Map(createBlocks().map((block) => [keyOf(block.west + 1, block.south + 1), block])),
    westHalfWidths: halfWidths(false),
    southHalfWidths: halfWidths(true),
  }
  return cachedPlan
}

const columnOf = (east: number) => Math.floor((east + townSize.width / 2) / blockSize)
const rowOf = (north: number) => Math.floor((north + townSize.height / 2) / blockSize)
const keyOf = (east: number, north: number) => `${columnOf(east)},${rowOf(north)}`

/** The blocks in a box, with their buildings. */
export function* blocksIn([west, south, east, north]: Box): Iterable<{
  block: Block
  houses: PlacedBuilding[]
}> {
  const { blocks: allBlocks, houses } = getPlan()
  for (let row = rowOf(south); row <= rowOf(north); row++) {
    for (let column = columnOf(west); column <= columnOf(east); column++) {
      const key = `${column},${row}`
      const block = allBlocks.get(key)
      if (block) yield { block, houses: houses.get(key) ?? [] }
    }
  }
}

/** Looks up what is at a location. This is fast for many locations that are close together. */
export class Surface {
  #key = Number.NaN
  #block: Block | undefined
  #houses: PlacedBuilding[] = []

  /** The elevation of the ground in meters: a shallow valley with a creek. */
  groundAt(east: number, north: number): number {
    const valley = Math.tanh((north + 0.35 * east + 900 + 120 * Math.sin(east / 500)) / 900)
    return 362 + 14 * valley + 3 * Math.sin(east / 700) * Math.cos(north / 620)
  }

  houseAt(east: number, north: number): PlacedBuilding | undefined {
    this.#updateBlock(east, north)
    return this.#houses.find(
      ({ west, south, width, height }) =>
        east >= west && east < west + width && north >= south && north < south + height,
    )
  }

  coverAt(east: number, north: number): Cover {
    if (this.houseAt(east, north)) return 'building'
    const block = this.#block
    if (!block) return 'field'
    const { westHalfWidths, southHalfWidths } = getPlan()
    const [x, y] = [east - block.west, north - block.south]
    if (
      x < westHalfWidths[block.column] ||
      blockSize - x < westHalfWidths[block.column + 1] ||
      y < southHalfWidths[block.row] ||
      blockSize - y < southHalfWidths[block.row + 1]
    )
      return 'street'
    if (block.zone === 'P') return 'park'
    const isVerge = Math.min(x, y, blockSize - x, blockSize - y) < halfStreetWidth
    return block.zone.startsWith('R') || isVerge ? 'garden' : 'paved'
  }

  #updateBlock(east: number, north: number): void {
    const [column, row] = [columnOf(east), rowOf(north)]
    const key = row * 1000 + column
    if (key === this.#key) return
    this.#key = key
    const name = `${column},${row}`
    this.#block = getPlan().blocks.get(name)
    this.#houses = getPlan().houses.get(name) ?? []
  }
}

const margin = 120

/** The town and a strip of land around it, in Web Mercator. */
export const townExtent = boxOf([
  -townSize.width / 2 - margin,
  -townSize.height / 2 - margin,
  townSize.width / 2 + margin,
  townSize.height / 2 + margin,
])

/** Converts a box from meters around the town's center to Web Mercator. */
export function boxOf([west, south, east, north]: Box): Box {
  const [[xmin, ymin], [xmax, ymax]] = [toDegrees(west, south), toDegrees(east, north)]
  return [xOf(xmin), yOf(ymin), xOf(xmax), yOf(ymax)]
}

/** How many meters a frame's columns and rows are to the east and north of the town's center. */
export function metersOf({ longitudes, latitudes }: { longitudes: Float64Array; latitudes: Float64Array }) {
  return {
    easts: longitudes.map((longitude) => toMeters([longitude, 0])[0]),
    norths: latitudes.map((latitude) => toMeters([0, latitude])[1]),
  }
}
