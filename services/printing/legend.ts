import type { SKRSContext2D } from '@napi-rs/canvas'
import openPicture from '../formats/openPicture'
import type { MapSymbol } from '../maps/drawing/types'
import { paintSwatch } from '../maps/swatches'
import type { LegendGroup, LegendItem } from './layers/Printable'
import type { Page } from './pages'
import type { SheetTexts } from './sheetTexts'
import { type Box, lineHeight, millimetre, wrap, writeLines } from './typeset'

export interface LegendLayer {
  title: string
  groups: LegendGroup[]
}

/** An entry in the legend, which can have several lines. */
interface Row {
  lines: string[]
  /** 0 for a layer, 1 for a sublayer, 2 for one of its symbols. */
  rank: 0 | 1 | 2
  item?: LegendItem
  height: number
}

interface PlacedRow extends Row {
  left: number
  top: number
}

/** The part of a legend that fits into a box, and the rest for the next page. */
export interface PlacedLegend {
  size: number
  rows: PlacedRow[]
  rest: LegendLayer[]
  height: number
}

/** Longer names are cut off, because each is measured in many font sizes. */
const longestName = 300
/** In a smaller font, nobody can read a legend on a wall. */
const smallest = 7
/** The minimum size of a line or an area in points, so that its pattern is recognizable. */
const smallestSwatch = 15
/** The minimum width of a column, and the gap between two, relative to the font size. */
const narrowest = 10.5
const gap = 1.5

/**
 * Fills columns from the left. If there isn't enough room, the font gets a little smaller. If that doesn't help,
 * sublayers may continue in the next column, and whatever is left goes to the next page.
 */
export function placeLegend(layers: LegendLayer[], box: Box, wished: number): PlacedLegend {
  let placed: PlacedLegend | undefined
  for (const isWhole of [true, false]) {
    for (let size = wished; size >= smallest; size -= 0.5) {
      // Try few columns first: they are wide and keep names on one line.
      const most = Math.max(1, Math.floor((box.width + size * gap) / (size * (narrowest + gap))))
      for (let count = 1; count <= most; count++) {
        placed = place(layers, box, size, { count, isWhole })
        if (!placed.rest.length) return placed
      }
    }
  }
  return placed ?? place(layers, box, wished, { count: 1, isWhole: false })
}

function place(
  layers: LegendLayer[],
  box: Box,
  size: number,
  { count, isWhole }: { count: number; isWhole: boolean },
): PlacedLegend {
  const width = (box.width + size * gap) / count - size * gap
  const rows: PlacedRow[] = []
  let [column, top, height] = [0, 0, 0]
  for (const [index, layer] of layers.entries()) {
    const own = rowsOf(layer, size, width)
    for (const [at, row] of own.entries()) {
      const needed = own.slice(at, endOf(own, at, isWhole)).reduce((sum, { height }) => sum + height, 0)
      if (top + needed > box.height + 0.01 && top > 0) {
        column++
        top = 0
      }
      if (column >= count || row.height > box.height)
        return {
          size,
          rows: withoutLastHeadings(rows),
          rest: restFrom(layers, index, own.slice(0, at)),
          height,
        }
      // Leave room above a heading, unless it starts a column.
      const isFirst = top === 0
      rows.push({
        ...row,
        left: box.left + column * (width + size * gap),
        top: box.top + top - (isFirst ? above(row, size) : 0),
      })
      top += row.height - (isFirst ? above(row, size) : 0)
      height = Math.max(height, top)
    }
  }
  return { size, rows, rest: [], height }
}

/** The symbols that didn't fit, with the names of their layers again. */
function restFrom(layers: LegendLayer[], index: number, placed: Row[]): LegendLayer[] {
  const done = new Set(placed.map(({ item }) => item))
  const { title, groups } = layers[index]
  const left = groups.map((group) => ({ ...group, items: group.items.filter((item) => !done.has(item)) }))
  return [{ title, groups: left }, ...layers.slice(index + 1)]
}

function withoutLastHeadings(rows: PlacedRow[]): PlacedRow[] {
  return rows.slice(0, rows.findLastIndex(({ item }) => item) + 1)
}

/** The end of the rows that have to stay in one column: a heading needs at least one symbol below it. */
function endOf(rows: Row[], start: number, isWhole: boolean): number {
  if (rows[start].rank === 2) return start + 1
  const symbol = rows.findIndex(({ rank }, at) => at > start && rank === 2)
  const next = isWhole ? rows.findIndex(({ rank }, at) => at > symbol && rank < 2) : symbol + 1
  return next < 0 ? rows.length : next
}

function above({ rank }: Row, size: number): number {
  return rank === 0 ? size * 0.7 : rank === 1 ? size * 0.3 : 0
}

function rowsOf({ title, groups }: LegendLayer, size: number, width: number): Row[] {
  const shown = groups.filter(({ items }) => items.length)
  // Some maps contain numbers instead of text.
  const heading = (rank: 0 | 1, text: string): Row => {
    const lines = wrap(String(text).slice(0, longestName), fontOf(rank, size), width)
    return {
      lines,
      rank,
      height: lines.length * size * lineHeight + above({ rank } as Row, size) + size * 0.2,
    }
  }
  const symbol = (item: LegendItem, text: string): Row => {
    const lines = wrap(String(text).slice(0, longestName), { size }, width - size * 2.1)
    return { lines, rank: 2, item, height: Math.max(1.4, lines.length * lineHeight + 0.15) * size }
  }
  if (shown.some(({ items }) => items[0].picture)) {
    return [
      heading(0, title),
      ...shown.flatMap(({ name, items }) => [
        ...(shown.length > 1 ? [heading(1, name)] : []),
        ...items.map((item) => ({ lines: [], rank: 2 as const, item, height: heightOf(item, width) })),
      ]),
    ]
  }
  const isNamed = ({ name }: LegendGroup) => !!name && (shown.length > 1 || name !== title)
  // A single symbol needs no heading, because the name is next to it.
  if (shown.length === 1 && shown[0].items.length === 1 && !shown[0].note && !isNamed(shown[0]))
    return [symbol(shown[0].items[0], title)]
  return [
    heading(0, title),
    ...shown.flatMap((group) => {
      const { name, note, items } = group
      if (items.length === 1 && !note) return [symbol(items[0], name || items[0].label)]
      return [
        ...(isNamed(group) ? [heading(1, name)] : []),
        ...(note ? [heading(1, note)] : []),
        ...items.map((item) => symbol(item, item.label)),
      ]
    }),
  ]
}

/** Points below an image. */
const beneath = 2

/** As large as on the screen, if the column is wide enough. */
function heightOf({ picture }: LegendItem, width: number): number {
  return picture!.height * Math.min(0.75, width / picture!.width) + beneath
}

function fontOf(rank: Row['rank'], size: number) {
  return rank === 0 ? { size: size * 1.06, bold: true } : rank === 1 ? { size, italic: true } : { size }
}

/** For languages that are read from right to left, everything is on the other side of the box. */
export async function drawLegend(
  context: SKRSContext2D,
  { rows, size }: PlacedLegend,
  box: Box,
  isMirrored: boolean,
) {
  const at = (left: number, width = 0) => (isMirrored ? 2 * box.left + box.width - left - width : left)
  const align = isMirrored ? 'right' : 'left'
  for (const row of rows) {
    const { lines, rank, item, left, top } = row
    if (!item) {
      const style = { ...fontOf(rank, size), align } as const
      writeLines(context, lines, { left: at(left), top: top + above(row, size), width: 0, height: 0 }, style)
      continue
    }
    if (item.picture) {
      const { picture } = item
      const height = row.height - beneath
      const width = (picture.width * height) / picture.height
      context.drawImage(picture, at(left, width), top, width, height)
      continue
    }
    const side = size * 1.35
    context.save()
    context.translate(at(left, side), top)
    context.globalAlpha = item.opacity ?? 1
    // Symbols come from the request and may be invalid.
    await drawSymbol(context, item, side).catch(() => {})
    context.restore()
    const textTop = top + (side - size * lineHeight) / 2
    const place = { left: at(left + size * 2.1), top: textTop, width: 0, height: 0 }
    writeLines(context, lines, place, { size, align })
  }
}

async function drawSymbol(context: SKRSContext2D, item: LegendItem, side: number) {
  const { imageData, symbol, drawingInfo = {} } = item
  const picture = imageData && (await openPicture(Buffer.from(imageData, 'base64')))
  if (picture) {
    const part = Math.min(1, side / Math.max(picture.width, picture.height))
    const [width, height] = [picture.width * part, picture.height * part]
    context.drawImage(picture, (side - width) / 2, (side - height) / 2, width, height)
  }
  if (!symbol) return
  if (isPale(symbol)) {
    context.beginPath()
    context.rect(0, side * 0.14, side, side * 0.72)
    context.fillStyle = '#b4bcc4'
    context.fill()
    context.clip()
  }
  // Draw lines and areas large enough to show dashes, and scale them down. Only the size of markers has a meaning.
  const isMarker = !['corvaneSLS', 'corvaneSFS', 'corvanePFS'].includes(symbol.type)
  const whole = isMarker ? side : Math.max(side, smallestSwatch)
  context.scale(side / whole, side / whole)
  await paintSwatch(context, symbol, drawingInfo, whole, 72)
}

/** White streets are visible on the map, but not on paper. */
function isPale(symbol: MapSymbol): boolean {
  const parts = [symbol, 'outline' in symbol ? symbol.outline : null]
  const colours = parts.flatMap((part) => (part && 'color' in part && part.color ? [part.color] : []))
  const visible = colours.filter(([, , , alpha = 255]) => alpha > 0)
  return visible.length > 0 && visible.every(([red, green, blue]) => Math.min(red, green, blue) > 238)
}

/** The entries that don't fit beside the map, on more pages or, for formats with a single page, below the sheet. */
export function furtherLegends(
  layers: LegendLayer[],
  sheet: { width: number; height: number },
  {
    size,
    words,
    hasPages,
    isMirrored,
  }: { size: number; words: SheetTexts; hasPages: boolean; isMirrored: boolean },
): Page[] {
  const margin = 12 * millimetre
  const top = margin + size * 3
  const box = { left: margin, top, width: sheet.width - 2 * margin, height: sheet.height - top - margin }
  const pages: Page[] = []
  for (let rest = layers; rest.length; ) {
    const placed = placeLegend(rest, box, size)
    // An entry that doesn't fit on an empty page never will.
    if (placed.rest.length === rest.length) break
    rest = placed.rest
    pages.push({
      width: sheet.width,
      height: hasPages ? sheet.height : top + placed.height + margin,
      paint: async (context) => {
        const style = { size: size * 1.4, bold: true, align: isMirrored ? 'right' : 'left' } as const
        writeLines(context, [words.legendContinued], { ...box, top: margin }, style)
        await drawLegend(context, placed, box, isMirrored)
      },
    })
  }
  return pages
}
