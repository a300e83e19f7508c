import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

/** In millimeters, from the top left corner of the sheet. */
export type Rectangle = [left: number, top: number, width: number, height: number]

interface PlacedElement {
  box: Rectangle
  /** The font size in points. Text that doesn't fit is written smaller. */
  size: number
}

export interface TextElement extends PlacedElement {
  /** Holds {title}, {author}, {copyright}, {date}, {scale} and the custom texts by their names. */
  text: string
  bold?: boolean
  align?: 'left' | 'center' | 'right'
  color?: string
}

/** A sheet, and where its parts go. `docs/services/printing.md` explains how to write one. */
export interface Layout {
  name: string
  page: [width: number, height: number]
  map: Rectangle
  legend?: PlacedElement
  scaleBar?: PlacedElement
  northArrow?: { box: Rectangle }
  texts?: TextElement[]
  /** More texts that users can enter, with their defaults. */
  customTexts?: Record<string, string>
}

/** The layout that is only the map, in any size. */
export const mapOnly = 'MAP_ONLY'

const builtInFolder = fileURLToPath(new URL('./layouts/', import.meta.url))

/** The layouts that come with the services, and those in the data folder's `layouts`, which take precedence. */
export default function readLayouts(dataFolder: string): Layout[] {
  const layouts = new Map<string, Layout>()
  for (const folder of [builtInFolder, join(dataFolder, 'layouts')]) {
    if (!existsSync(folder)) continue
    for (const file of readdirSync(folder)
      .filter((name) => /^[^.].*\.json$/.test(name))
      .sort()) {
      const layout = readLayout(join(folder, file))
      if (layout) layouts.set(layout.name, layout)
    }
  }
  return [...layouts.values()]
}

function readLayout(file: string): Layout | undefined {
  try {
    const layout: Layout = JSON.parse(readFileSync(file, 'utf8'))
    const { name, page, map, legend, scaleBar, northArrow, texts = [] } = layout
    const boxes = [map, legend?.box, scaleBar?.box, northArrow?.box, ...texts.map(({ box }) => box)]
    if (typeof name !== 'string' || !name) throw new Error('it has no "name"')
    if (!areLengths(page, 2)) throw new Error('its "page" must be two lengths in millimeters')
    if (!areLengths(map, 4) || !boxes.every((box) => !box || areLengths(box, 4)))
      throw new Error('each box must be four lengths in millimeters')
    return layout
  } catch (error) {
    console.error(`The layout ${file} was skipped: ${(error as Error).message}`)
  }
}

function areLengths(list: unknown, count: number): boolean {
  const maxLength = 2000
  return (
    Array.isArray(list) &&
    list.length === count &&
    list.every((length) => length >= 0 && length <= maxLength) &&
    list.slice(-2).every((length) => length > 0)
  )
}

/** Mirrors a layout for languages that are read from right to left. */
export function mirrorLayout({ page, map, legend, scaleBar, northArrow, texts, ...layout }: Layout): Layout {
  const mirrorBox = ([left, top, width, height]: Rectangle): Rectangle => [
    page[0] - left - width,
    top,
    width,
    height,
  ]
  const mirrorElement = <T extends { box: Rectangle }>(element: T): T => ({
    ...element,
    box: mirrorBox(element.box),
  })
  const oppositeSides = { left: 'right', center: 'center', right: 'left' } as const
  return {
    ...layout,
    page,
    map: mirrorBox(map),
    legend: legend && mirrorElement(legend),
    scaleBar: scaleBar && mirrorElement(scaleBar),
    northArrow: northArrow && mirrorElement(northArrow),
    texts: texts?.map((text) => ({ ...mirrorElement(text), align: oppositeSides[text.align ?? 'left'] })),
  }
}

export function hasText({ texts = [] }: Layout, name: string): boolean {
  return texts.some(({ text }) => text.includes(`{${name}}`))
}
