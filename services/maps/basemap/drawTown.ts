import type { SKRSContext2D } from '@napi-rs/canvas'
import { createBuildings, footprintOf } from '../../database/tables/buildings'
import { blockSize, createBlocks, createStreets, type Street, toDegrees, townSize } from '../../database/town'
import type { Section } from './drawTile'
import { type Box, toWorld } from './geodata'

export interface TownColors {
  ground: string
  park: string
  house: string
  street: string
  arterial: string
  curb: string
}

/** The first levels that show the town and its houses. When zoomed out farther, only its name is visible. */
const [firstLevel, firstHouseLevel] = [12, 15]
/** In meters. Wider streets are drawn on top. */
const streetWidths: [Street['kind'], number][] = [
  ['local', 11],
  ['collector', 15],
  ['arterial', 20],
]

let town: ReturnType<typeof readTown> | undefined

/** Draws the sample town, the only one whose streets and houses are known. */
export default function drawTown(context: SKRSContext2D, section: Section, colors: TownColors) {
  if (section.level < firstLevel) return
  town ??= readTown()
  const scale = 256 * 2 ** section.level
  const fill = (areas: Box[], color: string) => {
    context.fillStyle = color
    for (const [left, top, right, bottom] of areas.map(toPixels).filter(isNear))
      context.fillRect(left, top, right - left, bottom - top)
  }
  const trace = (lines: Box[], color: string, width: number) => {
    context.beginPath()
    for (const [left, top, right, bottom] of lines.map(toPixels).filter(isNear)) {
      context.moveTo(left, top)
      context.lineTo(right, bottom)
    }
    context.strokeStyle = color
    context.lineWidth = width
    context.stroke()
  }

  fill([town.ground], colors.ground)
  fill(town.parks, colors.park)
  if (section.level >= firstHouseLevel) fill(town.houses, colors.house)
  const pixelWidths = streetWidths.map(
    ([kind, meters]) => [kind, Math.max(0.7, meters * town!.meter * scale)] as const,
  )
  if (section.level > firstLevel)
    for (const [kind, width] of pixelWidths) trace(town.streets[kind], colors.curb, width + 1.2)
  for (const [kind, width] of pixelWidths)
    trace(town.streets[kind], kind === 'arterial' ? colors.arterial : colors.street, width)

  function toPixels([left, top, right, bottom]: Box): Box {
    const [x, y] = [section.left, section.top]
    return [left * scale - x, top * scale - y, right * scale - x, bottom * scale - y]
  }

  /** Strokes and curbs extend slightly beyond their lines. */
  function isNear([left, top, right, bottom]: Box): boolean {
    return left < section.width + 40 && right > -40 && top < section.height + 40 && bottom > -40
  }
}

function readTown() {
  const { width, height } = townSize
  const box = (west: number, south: number, east: number, north: number): Box => {
    const [left, bottom] = toWorld(...(toDegrees(west, south) as [number, number]))
    const [right, top] = toWorld(...(toDegrees(east, north) as [number, number]))
    return [left, top, right, bottom]
  }
  const linesOf = (kind: Street['kind']) =>
    createStreets()
      .filter((street) => street.kind === kind)
      .map(({ from, to }) => box(from[0], from[1], to[0], to[1]))
  const ground = box(-width / 2, -height / 2, width / 2, height / 2)
  return {
    ground,
    parks: createBlocks()
      .filter(({ zone }) => zone === 'P')
      .map(({ west, south }) => box(west, south, west + blockSize, south + blockSize)),
    houses: createBuildings().map((building) => {
      const { west, south, width, height } = footprintOf(building)
      return box(west, south, west + width, south + height)
    }),
    streets: { local: linesOf('local'), collector: linesOf('collector'), arterial: linesOf('arterial') },
    /** The size of a meter, as a fraction of the world. */
    meter: (ground[2] - ground[0]) / width,
  }
}
