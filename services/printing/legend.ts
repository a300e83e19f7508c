import type { SKRSContext2D } from '@napi-rs/canvas'
import openImage from '../formats/openImage'
import type { MapSymbol } from '../maps/drawing/types'
import { paintSwatch } from '../maps/swatches'
import type { LegendGroup, LegendItem } from './layers/Printable'
import type { Page } from './pages'
import type { SheetTexts } from './sheetTexts'
import { type Box, lineHeight, millimeter, wrap, writeLines } from './typeset'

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
const maxNameLength = 300
/** In a smaller font, nobody can read a legend on a wall. */
const minFontSize = 7
/** The minimum size of a line or an area in points, so that its pattern is recognizable. */
const minSwatchSize = 15
/** The minimum width of a column, and the gap between two, relative to the font size. */
const minColumnWidth = 10.5
const columnGap = 1.5

/**
 * Fills columns from the left. If there isn't enough room, the font gets a little smaller. If that doesn't help,
 * sublayers may continue in the next column, and whatever is left goes to the next page.
 */
export function placeLegend(layers: LegendLayer[], box: Box, preferredSize: number): PlacedLegend {
  let placed: PlacedLegend | undefined
  for (const keepsTogether of [true, false]) {
    for (let size = preferredSize; size >= minFontSize; size -= 0.5) {
      // Try few columns first: they are wide and keep names on one line.
      const maxColumns = Math.max(
        1,
        Math.floor((box.width + size * columnGap) / (size * (minColumnWidth + columnGap))),
      )
      for (let count = 1; count <= maxColumns; count++) {
        placed = fillColumns(layers, box, size, { count, keepsTogether })
        if (!placed.rest.length) return placed
      }
    }
  }
  return placed ?? fillColumns(layers, box, preferredSize, { count: 1, keepsTogether: false })
}

function fillColumns(
  layers: LegendLayer[],
  box: Box,
  size: number,
  { count, keepsTogether }: { count: number; keepsTogether: boolean },
): PlacedLegend {
  const width = (box.width + size * columnGap) / count - size * columnGap
  const rows: PlacedRow[] = []
  let [column, top, height] = [0, 0, 0]
  for (const [index, layer] of layers.entries()) {
    const layerRows = rowsOf(layer, size, width)
    for (const [rowIndex, row] of layerRows.entries()) {
      const neededHeight = layerRows
        .slice(rowIndex, findBlockEnd(layerRows, rowIndex, keepsTogether))
        .reduce((sum, { height }) => sum + height, 0)
      if (top + neededHeight > box.height + 0.01 && top > 0) {
        column++
        top = 0
      }
      if (column >= count || row.height > box.height)
        return {
          size,
          rows: withoutLastHeadings(rows),
          rest: remainingFrom(layers, index, layerRows.slice(0, rowIndex)),
          height,
        }
      // Leave room above a heading, unless it starts a column.
      const isFirst = top === 0
      rows.push({
        ...row,
        left: box.left + column * (width + size * columnGap),
        top: box.top + top - (isFirst ? spaceAbove(row, size) : 0),
      })
      top += row.height - (isFirst ? spaceAbove(row, size) : 0)
      height = Math.max(height, top)
    }
  }
  return { size, rows, rest: [], height }
}

/** The symbols that didn't fit, with the names of their layers again. */
function remainingFrom(layers: LegendLayer[], index: number, placedRows: Row[]): LegendLayer[] {
  const placedItems = new Set(placedRows.map(({ item }) => item))
  const { title, groups } = layers[index]
  const remaining = groups.map((group) => ({
    ...group,
    items: group.items.filter((item) => !placedItems.has(item)),
  }))
  return [{ title, groups: remaining }, ...layers.slice(index + 1)]
}

function withoutLastHeadings(rows: PlacedRow[]): PlacedRow[] {
  return rows.slice(0, rows.findLastIndex(({ item }) => item) + 1)
}

/** The end of the rows that have to stay in one column: a heading needs at least one symbol below it. */
function findBlockEnd(rows: Row[], start: number, keepsTogether: boolean): number {
  if (rows[start].rank === 2) return start + 1
  const symbolIndex = rows.findIndex(({ rank }, index) => index > start && rank === 2)
  const endIndex = keepsTogether
    ? rows.findIndex(({ rank }, index) => index > symbolIndex && rank < 2)
    : symbolIndex + 1
  return endIndex < 0 ? rows.length : endIndex
}

function spaceAbove({ rank }: Row, size: number): number {
  return rank === 0 ? size * 0.7 : rank === 1 ? size * 0.3 : 0
}

function rowsOf({ title, groups }: LegendLayer, size: number, width: number): Row[] {
  const visibleGroups = groups.filter(({ items }) => items.length)
  // Some maps contain numbers instead of text.
  const headingRow = (rank: 0 | 1, text: string): Row => {
    const lines = wrap(String(text).slice(0, maxNameLength), fontOf(rank, size), width)
    return {
      lines,
      rank,
      height: lines.length * size * lineHeight + spaceAbove({ rank } as Row, size) + size * 0.2,
    }
  }
  const symbolRow = (item: LegendItem, text: string): Row => {
    const lines = wrap(String(text).slice(0, maxNameLength), { size }, width - size * 2.1)
    return { lines, rank: 2, item, height: Math.max(1.4, lines.length * lineHeight + 0.15) * size }
  }
  if (visibleGroups.some(({ items }) => items[0].image)) {
    return [
      headingRow(0, title),
      ...visibleGroups.flatMap(({ name, items }) => [
        ...(visibleGroups.length > 1 ? [headingRow(1, name)] : []),
        ...items.map((item) => ({ lines: [], rank: 2 as const, item, height: heightOf(item, width) })),
      ]),
    ]
  }
  const isNamed = ({ name }: LegendGroup) => !!name && (visibleGroups.length > 1 || name !== title)
  // A single symbol needs no heading, because the name is next to it.
  if (
    visibleGroups.length === 1 &&
    visibleGroups[0].items.length === 1 &&
    !visibleGroups[0].note &&
    !isNamed(visibleGroups[0])
  )
    return [symbolRow(visibleGroups[0].items[0], title)]
  return [
    headingRow(0, title),
    ...visibleGroups.flatMap((group) => {
      const { name, note, items } = group
      if (items.length === 1 && !note) return [symbolRow(items[0], name || items[0].label)]
      return [
        ...(isNamed(group) ? [headingRow(1, name)] : []),
        ...(note ? [headingRow(1, note)] : []),
        ...items.map((item) => symbolRow(item, item.label)),
      ]
    }),
  ]
}

/** Points below an image. */
const imageMargin = 2

/** As large as on the screen, if the column is wide enough. */
function heightOf({ image }: LegendItem, width: number): number {
  return image!.height * Math.min(0.75, width / image!.width) + imageMargin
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
  const mirrorLeft = (left: number, width = 0) =>
    isMirrored ? 2 * box.left + box.width - left - width : left
  const align = isMirrored ? 'right' : 'left'
  for (const row of rows) {
    const { lines, rank, item, left, top } = row
    if (!item) {
      const style = { ...fontOf(rank, size), align } as const
      writeLines(
        context,
        lines,
        { left: mirrorLeft(left), top: top + spaceAbove(row, size), width: 0, height: 0 },
        style,
      )
      continue
    }
    if (item.image) {
      const { image } = item
      const height = row.height - imageMargin
      const width = (image.width * height) / image.height
      context.drawImage(image, mirrorLeft(left, width), top, width, height)
      continue
    }
    const swatchSize = size * 1.35
    context.save()
    context.translate(mirrorLeft(left, swatchSize), top)
    context.globalAlpha = item.opacity ?? 1
    // Symbols come from the request and may be invalid.
    await drawSymbol(context, item, swatchSize).catch(() => {})
    context.restore()
    const textTop = top + (swatchSize - size * lineHeight) / 2
    const textBox = { left: mirrorLeft(left + size * 2.1), top: textTop, width: 0, height: 0 }
    writeLines(context, lines, textBox, { size, align })
  }
}

async function drawSymbol(context: SKRSContext2D, item: LegendItem, size: number) {
  const { imageData, symbol, drawingInfo = {} } = item
  const image = imageData && (await openImage(Buffer.from(imageData, 'base64')))
  if (image) {
    const factor = Math.min(1, size / Math.max(image.width, image.height))
    const [width, height] = [image.width * factor, image.height * factor]
    context.drawImage(image, (size - width) / 2, (size - height) / 2, width, height)
  }
  if (!symbol) return
  if (isPale(symbol)) {
    context.beginPath()
    context.rect(0, size * 0.14, size, size * 0.72)
    context.fillStyle = '#b4bcc4'
    context.fill()
    context.clip()
  }
  // Draw lines and areas large enough to show dashes, and scale them down. Only the size of markers has a meaning.
  const isMarker = !['corvaneSLS', 'corvaneSFS', 'corvanePFS'].includes(symbol.type)
  const drawnSize = isMarker ? size : Math.max(size, minSwatchSize)
  context.scale(size / drawnSize, size / drawnSize)
  await paintSwatch(context, symbol, drawingInfo, drawnSize, 72)
}

/** White streets are visible on the map, but not on paper. */
function isPale(symbol: MapSymbol): boolean {
  const parts = [symbol, 'outline' in symbol ? symbol.outline : null]
  const colors = parts.flatMap((part) => (part && 'color' in part && part.color ? [part.color] : []))
  const visible = colors.filter(([, , , alpha = 255]) => alpha > 0)
  return visible.length > 0 && visible.every(([red, green, blue]) => Math.min(red, green, blue) > 238)
}

/** The entries that don't fit beside the map, on more pages or, for formats with a single page, below the sheet. */
export function createLegendPages(
  layers: LegendLayer[],
  sheet: { width: number; height: number },
  {
    size,
    sheetTexts,
    supportsPages,
    isMirrored,
  }: { size: number; sheetTexts: SheetTexts; supportsPages: boolean; isMirrored: boolean },
): Page[] {
  const margin = 12 * millimeter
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
      height: supportsPages ? sheet.height : top + placed.height + margin,
      paint: async (context) => {
        const style = { size: size * 1.4, bold: true, align: isMirrored ? 'right' : 'left' } as const
        writeLines(context, [sheetTexts.legendContinued], { ...box, top: margin }, style)
        await drawLegend(context, placed, box, isMirrored)
      },
    })
  }
  return pages
}
