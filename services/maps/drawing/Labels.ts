import { attributeOf } from './rendering'
import { boundsOf, type Shape } from './shapes'
import type Symbols from './symbols'
import Taken, { type Box } from './Taken'
import type { Attributes, LabelClass, TextSymbol } from './types'
import valueText, { readWording } from './valueText'

interface Entry {
  text: string
  symbol: TextSymbol
  x: number
  y: number
  angle: number
}

/** Texts of all layers, placed so that none covers another; who comes first keeps its place. */
export default class Labels {
  #entries: Entry[] = []
  #measured: LabelClass | undefined
  #height = 0
  #taken = new Taken()

  constructor(
    private symbols: Symbols,
    private measure: (text: string) => number,
    private width: number,
    private height: number,
  ) {}

  /** A marker that can be seen well isn't covered by another feature's text; a very large one leaves no room. */
  keepFree({ lines: [[x, y]] }: Shape, reach: number) {
    // Far outside there's nothing to keep free, and cells have no end there.
    const isSeen = x > -reach && y > -reach && x < this.width + reach && y < this.height + reach
    if (isSeen && reach > 3 && reach < 200) this.#taken.add([x - reach, y - reach, x + reach, y + reach])
  }

  /** `reach` is half the size of the feature's marker, in pixels. */
  add(label: LabelClass, attributes: Attributes, shape: Shape, reach: number) {
    const text = textOf(label, attributes)
    if (!text) return
    const symbol: TextSymbol = label.symbol ?? { type: 'corvaneTS' }
    // Setting a font takes longer than all the rest.
    if (label !== this.#measured) this.#height = this.symbols.setFont(symbol) * 1.2
    this.#measured = label
    const height = this.#height
    const width = this.measure(text)
    for (const [x, y, angle] of this.#places(shape, label.labelPlacement ?? '', width, height, reach)) {
      const tall = Math.abs(Math.sin(angle)) * width + height * Math.abs(Math.cos(angle))
      const wide = Math.abs(Math.cos(angle)) * width + height * Math.abs(Math.sin(angle))
      const box: Box = [x - wide / 2 - 2, y - tall / 2, x + wide / 2 + 2, y + tall / 2]
      const isOutside = box[0] < 0 || box[1] < 0 || box[2] > this.width || box[3] > this.height
      if (isOutside || this.#taken.has(box)) continue
      this.#taken.add(box)
      this.#entries.push({ text, symbol, x, y, angle })
      return
    }
  }

  draw(context: {
    save(): void
    restore(): void
    translate(x: number, y: number): void
    rotate(angle: number): void
  }) {
    for (const { text, symbol, x, y, angle } of this.#entries) {
      context.save()
      context.translate(x, y)
      context.rotate(angle)
      this.symbols.text({ ...symbol, horizontalAlignment: 'center', verticalAlignment: 'middle' }, text, 0, 0)
      context.restore()
    }
  }

  #places(
    shape: Shape,
    placement: string,
    width: number,
    height: number,
    reach: number,
  ): [number, number, number][] {
    if (shape.kind === 'point') {
      const [x, y] = shape.lines[0]
      // A hair beyond the feature's own marker, whose place is taken.
      const [beside, above] = [reach + 2.1 + width / 2, reach + 0.1 + height / 2]
      const sides: Record<string, [number, number]> = {
        CenterCenter: [0, 0],
        AboveCenter: [0, -above],
        BelowCenter: [0, above],
        CenterRight: [beside, 0],
        CenterLeft: [-beside, 0],
        AboveRight: [beside, -above * 0.7],
        AboveLeft: [-beside, -above * 0.7],
        BelowRight: [beside, above * 0.7],
        BelowLeft: [-beside, above * 0.7],
      }
      const wished = sides[/(Center|Above|Below)(Center|Left|Right)$/.exec(placement)?.[0] ?? 'AboveRight']
      const others = [sides.CenterRight, sides.CenterLeft, sides.AboveCenter, sides.BelowCenter]
      return [wished, ...others].map(([dx, dy]) => [x + dx, y + dy, 0])
    }
    if (shape.kind === 'line') return this.#alongLine(shape, width)
    const room = roomWithin(shape, this.width, this.height)
    // A name that is far wider than its land says more about the neighbours.
    return room && room.width > width * 0.8 ? [[room.x, room.y, 0]] : []
  }

  /** The middle of the longest straight run that can be seen. */
  #alongLine({ lines }: Shape, width: number): [number, number, number][] {
    const runs: { length: number; place: [number, number, number] }[] = []
    for (const line of lines) {
      for (let i = 2; i < line.length; i += 2) {
        const [ax, ay, bx, by] = [line[i - 2], line[i - 1], line[i], line[i + 1]]
        const length = Math.hypot(bx - ax, by - ay)
        if (length < width * 0.6) continue
        let angle = Math.atan2(by - ay, bx - ax)
        if (Math.abs(angle) > Math.PI / 2) angle -= Math.sign(angle) * Math.PI
        runs.push({ length, place: [(ax + bx) / 2, (ay + by) / 2, angle] })
      }
    }
    return runs.sort((a, b) => b.length - a.length).map(({ place }) => place)
  }
}

/** The widest free stretch inside a polygon, on a few lines across the part of it that can be seen. */
function roomWithin({ lines }: Shape, width: number, height: number) {
  const largest = lines
    .map((line) => ({ line, bounds: boundsOf([line]) }))
    .sort((a, b) => sizeOf(b.bounds) - sizeOf(a.bounds))[0]
  if (!largest) return
  const top = Math.max(0, largest.bounds[1])
  const bottom = Math.min(height, largest.bounds[3])
  if (bottom <= top) return
  let best: { x: number; y: number; width: number; worth: number } | undefined
  for (const part of [0.5, 0.4, 0.6, 0.3, 0.7]) {
    const y = top + (bottom - top) * part
    const crossings: number[] = []
    for (const line of lines) {
      for (let i = 2; i < line.length; i += 2) {
        const [ay, by] = [line[i - 1], line[i + 1]]
        if (ay > y !== by > y) crossings.push(line[i - 2] + ((y - ay) / (by - ay)) * (line[i] - line[i - 2]))
      }
    }
    crossings.sort((a, b) => a - b)
    for (let i = 1; i < crossings.length; i += 2) {
      const [left, right] = [Math.max(0, crossings[i - 1]), Math.min(width, crossings[i])]
      // The middle is the better place where both offer about the same.
      const worth = (right - left) * (1 - Math.abs(part - 0.5) * 0.8)
      if (right > left && worth > (best?.worth ?? 0))
        best = { x: (left + right) / 2, y, width: right - left, worth }
    }
  }
  return best
}

function sizeOf([left, top, right, bottom]: Box): number {
  return (right - left) * (bottom - top)
}

// The page reads expressions alike: what changes here changes in app/corvane/layers/labels/labelText.ts, too.
const field =
  /\$feature\.([\p{L}\p{N}_]+)|\$feature\[["']([^"']+)["']\]|\[([\p{L}\p{N}_.]+)\]|\{([\p{L}\p{N}_.]+)\}/u
const fields = new RegExp(field, 'gu')
const parts = new RegExp(`"[^"]*"|'[^']*'|${field.source}`, 'gu')
/** What is neither a field nor a text only joins them. */
const joins = /\bCONCAT\b|\breturn\b|[\s+&;]/g
const plain = readWording()

function expressionOf({ labelExpressionInfo: info, labelExpression }: LabelClass): string {
  for (const given of [info?.value, info?.expression, labelExpression]) {
    const expression = given?.replace(/\b\w+\.NewLine\b/g, '"\n"')
    if (!expression) continue
    if (!isJoined(expression) || !expression.replace(parts, '').replace(joins, '')) return expression
    // Nobody runs a program here; where it reads one field alone, that stands for its result.
    const [name, ...others] = new Set(namesIn(expression))
    if (name && !others.length) return `[${name}]`
  }
  return ''
}

function isJoined(expression: string): boolean {
  return /"|\$feature/.test(expression)
}

function namesIn(expression: string): string[] {
  return [...expression.matchAll(fields)].map((found) => found.slice(1, 5).find(Boolean)!)
}

/** Fields stand in brackets or braces; other parts in quotes are joined by signs. */
export function textOf(label: LabelClass, attributes: Attributes): string {
  const expression = expressionOf(label)
  const fill = (text: string) =>
    text.replace(fields, (whole) => {
      const name = namesIn(whole)[0]
      const written = label.fields?.find((field) => field.name.toLowerCase() === name.toLowerCase())
      return valueText(attributeOf(attributes, name), written ?? {}, label.wording ?? plain)
    })
  if (!isJoined(expression)) return fill(expression).trim()
  return (expression.match(parts) ?? [])
    .map((part) => (/^["']/.test(part) ? part.slice(1, -1) : fill(part)))
    .join('')
    .trim()
}

/** The fields that a label reads. */
export function labelFields(label: LabelClass): string[] {
  return namesIn(expressionOf(label))
}
