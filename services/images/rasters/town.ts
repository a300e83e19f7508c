import addTo from '../../addTo'
import { type Building, buildings, footprintOf } from '../../database/tables/buildings'
import { type Block, blockSize, blocks, metresTo, place, streets, townSize } from '../../database/town'
import type { Box } from '../../maps/readMap'
import { xOf, yOf } from '../Frame'

/** The height of a story in meters, including its floor. */
export const storeyHeight = 3.4
/** Widths of roadways in meters. */
export const roadWidths = { arterial: 14, collector: 11, local: 8 }
const halfStreet = 10

export type Cover = 'street' | 'building' | 'garden' | 'paved' | 'park' | 'field'

export interface Standing extends ReturnType<typeof footprintOf> {
  building: Building
}

interface Plan {
  blocks: Map<string, Block>
  /** Buildings by block. */
  houses: Map<string, Standing[]>
  /** Half the widths of the roadways west of each column of blocks and south of each row. */
  across: number[]
  along: number[]
}

let made: Plan | undefined

/** The layout of the sample town, from its streets, lots, and buildings. */
function plan(): Plan {
  if (made) return made
  const houses = new Map<string, Standing[]>()
  for (const building of buildings()) {
    const { west, south } = building.lot
    addTo(houses, keyOf(west, south), { building, ...footprintOf(building) })
  }
  const all = streets()
  const halves = (isAlong: boolean) =>
    all.filter(({ from, to }) => (from[1] === to[1]) === isAlong).map(({ kind }) => roadWidths[kind] / 2)
  made = {
    houses,
    blocks: new Map(blocks().map((block) => [keyOf(block.west + 1, block.south + 1), block])),
    across: halves(false),
    along: halves(true),
  }
  return made
}

const columnOf = (east: number) => Math.floor((east + townSize.width / 2) / blockSize)
const rowOf = (north: number) => Math.floor((north + townSize.height / 2) / blockSize)
const keyOf = (east: number, north: number) => `${columnOf(east)},${rowOf(north)}`

/** The blocks in a box, with their buildings. */
export function* blocksIn([west, south, east, north]: Box): Iterable<{ block: Block; houses: Standing[] }> {
  const { blocks: all, houses } = plan()
  for (let row = rowOf(south); row <= rowOf(north); row++) {
    for (let column = columnOf(west); column <= columnOf(east); column++) {
      const key = `${column},${row}`
      const block = all.get(key)
      if (block) yield { block, houses: houses.get(key) ?? [] }
    }
  }
}

/** Looks up what is at a location. This is fast for many locations that are close together. */
export class Surface {
  #key = Number.NaN
  #block: Block | undefined
  #houses: Standing[] = []

  /** The elevation of the ground in meters: a shallow valley with a creek. */
  groundAt(east: number, north: number): number {
    const valley = Math.tanh((north + 0.35 * east + 900 + 120 * Math.sin(east / 500)) / 900)
    return 362 + 14 * valley + 3 * Math.sin(east / 700) * Math.cos(north / 620)
  }

  houseAt(east: number, north: number): Standing | undefined {
    this.#enter(east, north)
    return this.#houses.find(
      ({ west, south, width, height }) =>
        east >= west && east < west + width && north >= south && north < south + height,
    )
  }

  coverAt(east: number, north: number): Cover {
    if (this.houseAt(east, north)) return 'building'
    const block = this.#block
    if (!block) return 'field'
    const { across, along } = plan()
    const [x, y] = [east - block.west, north - block.south]
    if (
      x < across[block.column] ||
      blockSize - x < across[block.column + 1] ||
      y < along[block.row] ||
      blockSize - y < along[block.row + 1]
    )
      return 'street'
    if (block.zone === 'P') return 'park'
    const isVerge = Math.min(x, y, blockSize - x, blockSize - y) < halfStreet
    return block.zone.startsWith('R') || isVerge ? 'garden' : 'paved'
  }

  #enter(east: number, north: number): void {
    const [column, row] = [columnOf(east), rowOf(north)]
    const key = row * 1000 + column
    if (key === this.#key) return
    this.#key = key
    const name = `${column},${row}`
    this.#block = plan().blocks.get(name)
    this.#houses = plan().houses.get(name) ?? []
  }
}

const edge = 120

/** The town and a strip of land around it, in Web Mercator. */
export const townExtent = boxOf([
  -townSize.width / 2 - edge,
  -townSize.height / 2 - edge,
  townSize.width / 2 + edge,
  townSize.height / 2 + edge,
])

/** Converts a box from meters around the town's center to Web Mercator. */
export function boxOf([west, south, east, north]: Box): Box {
  const [[xmin, ymin], [xmax, ymax]] = [place(west, south), place(east, north)]
  return [xOf(xmin), yOf(ymin), xOf(xmax), yOf(ymax)]
}

/** How many meters a frame's columns and rows are to the east and north of the town's center. */
export function metresOf({ longitudes, latitudes }: { longitudes: Float64Array; latitudes: Float64Array }) {
  return {
    easts: longitudes.map((longitude) => metresTo([longitude, 0])[0]),
    norths: latitudes.map((latitude) => metresTo([0, latitude])[1]),
  }
}
