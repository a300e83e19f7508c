import type { SKRSContext2D } from '@napi-rs/canvas'
import { buildings, footprintOf } from '../../database/tables/buildings'
import { blockSize, blocks, place, type Street, streets, townSize } from '../../database/town'
import type { Part } from './drawTile'
import { type Box, toWorld } from './geodata'

export interface TownColours {
  ground: string
  park: string
  house: string
  street: string
  arterial: string
  curb: string
}

/** The first levels that show the town and its houses. When zoomed out farther, only its name is visible. */
const [firstLevel, firstHouses] = [12, 15]
/** In meters. Wider streets are drawn on top. */
const widths: [Street['kind'], number][] = [
  ['local', 11],
  ['collector', 15],
  ['arterial', 20],
]

let town: ReturnType<typeof readTown> | undefined

/** Draws the sample town, the only one whose streets and houses are known. */
export default function drawTown(context: SKRSContext2D, part: Part, colours: TownColours) {
  if (part.level < firstLevel) return
  town ??= readTown()
  const scale = 256 * 2 ** part.level
  const fill = (areas: Box[], colour: string) => {
    context.fillStyle = colour
    for (const [left, top, right, bottom] of areas.map(onPart).filter(isNear))
      context.fillRect(left, top, right - left, bottom - top)
  }
  const trace = (lines: Box[], colour: string, width: number) => {
    context.beginPath()
    for (const [left, top, right, bottom] of lines.map(onPart).filter(isNear)) {
      context.moveTo(left, top)
      context.lineTo(right, bottom)
    }
    context.strokeStyle = colour
    context.lineWidth = width
    context.stroke()
  }

  fill([town.ground], colours.ground)
  fill(town.parks, colours.park)
  if (part.level >= firstHouses) fill(town.houses, colours.house)
  const pixels = widths.map(([kind, metres]) => [kind, Math.max(0.7, metres * town!.metre * scale)] as const)
  if (part.level > firstLevel)
    for (const [kind, width] of pixels) trace(town.streets[kind], colours.curb, width + 1.2)
  for (const [kind, width] of pixels)
    trace(town.streets[kind], kind === 'arterial' ? colours.arterial : colours.street, width)

  function onPart([left, top, right, bottom]: Box): Box {
    const [x, y] = [part.left, part.top]
    return [left * scale - x, top * scale - y, right * scale - x, bottom * scale - y]
  }

  /** Strokes and curbs extend slightly beyond their lines. */
  function isNear([left, top, right, bottom]: Box): boolean {
    return left < part.width + 40 && right > -40 && top < part.height + 40 && bottom > -40
  }
}

function readTown() {
  const { width, height } = townSize
  const box = (west: number, south: number, east: number, north: number): Box => {
    const [left, bottom] = toWorld(...(place(west, south) as [number, number]))
    const [right, top] = toWorld(...(place(east, north) as [number, number]))
    return [left, top, right, bottom]
  }
  const linesOf = (kind: Street['kind']) =>
    streets()
      .filter((street) => street.kind === kind)
      .map(({ from, to }) => box(from[0], from[1], to[0], to[1]))
  const ground = box(-width / 2, -height / 2, width / 2, height / 2)
  return {
    ground,
    parks: blocks()
      .filter(({ zone }) => zone === 'P')
      .map(({ west, south }) => box(west, south, west + blockSize, south + blockSize)),
    houses: buildings().map((building) => {
      const { west, south, width, height } = footprintOf(building)
      return box(west, south, west + width, south + height)
    }),
    streets: { local: linesOf('local'), collector: linesOf('collector'), arterial: linesOf('arterial') },
    /** The size of a meter, as a fraction of the world. */
    metre: (ground[2] - ground[0]) / width,
  }
}
