import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

/** In millimeters, from the top left corner of the sheet. */
export type Rectangle = [left: number, top: number, width: number, height: number]

interface Placed {
  box: Rectangle
  /** The font size in points. Text that doesn't fit is written smaller. */
  size: number
}

export interface TextPlace extends Placed {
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
  legend?: Placed
  scaleBar?: Placed
  northArrow?: { box: Rectangle }
  texts?: TextPlace[]
  /** More texts that users can enter, with their defaults. */
  customTexts?: Record<string, string>
}

/** The layout that is only the map, in any size. */
export const mapOnly = 'MAP_ONLY'

const included = fileURLToPath(new URL('./layouts/', import.meta.url))

/** The layouts that come with the services, and those in the data folder's `layouts`, which take precedence. */
export default function readLayouts(dataFolder: string): Layout[] {
  const layouts = new Map<string, Layout>()
  for (const folder of [included, join(dataFolder, 'layouts')]) {
    if (!existsSync(folder)) continue
    for (const file of readdirSync(folder)
      .filter((name) => /^[^.].*\.json$/.test(name))
      .sort()) {
      const layout = read(join(folder, file))
      if (layout) layouts.set(layout.name, layout)
    }
  }
  return [...layouts.values()]
}

function read(file: string): Layout | undefined {
  try {
    const layout: Layout = JSON.parse(readFileSync(file, 'utf8'))
    const { name, page, map, legend, scaleBar, northArrow, texts = [] } = layout
    const boxes = [map, legend?.box, scaleBar?.box, northArrow?.box, ...texts.map(({ box }) => box)]
    if (typeof name !== 'string' || !name) throw new Error('it has no "name"')
    if (!isSize(page, 2)) throw new Error('its "page" must be two lengths in millimeters')
    if (!isSize(map, 4) || !boxes.every((box) => !box || isSize(box, 4)))
      throw new Error('each box must be four lengths in millimeters')
    return layout
  } catch (error) {
    console.error(`The layout ${file} was skipped: ${(error as Error).message}`)
  }
}

function isSize(list: unknown, count: number): boolean {
  const largest = 2000
  return (
    Array.isArray(list) &&
    list.length === count &&
    list.every((length) => length >= 0 && length <= largest) &&
    list.slice(-2).every((length) => length > 0)
  )
}

/** Mirrors a layout for languages that are read from right to left. */
export function mirrored({ page, map, legend, scaleBar, northArrow, texts, ...layout }: Layout): Layout {
  const across = ([left, top, width, height]: Rectangle): Rectangle => [
    page[0] - left - width,
    top,
    width,
    height,
  ]
  const turned = <T extends { box: Rectangle }>(part: T): T => ({ ...part, box: across(part.box) })
  const sides = { left: 'right', center: 'center', right: 'left' } as const
  return {
    ...layout,
    page,
    map: across(map),
    legend: legend && turned(legend),
    scaleBar: scaleBar && turned(scaleBar),
    northArrow: northArrow && turned(northArrow),
    texts: texts?.map((text) => ({ ...turned(text), align: sides[text.align ?? 'left'] })),
  }
}

export function hasText({ texts = [] }: Layout, name: string): boolean {
  return texts.some(({ text }) => text.includes(`{${name}}`))
}
