import type { SKRSContext2D } from '@napi-rs/canvas'
import type { View } from '../readMap'
import { numberOf } from './rendering'
import { boundsOf, type Shape } from './shapes'
import { css } from './symbols'
import type { Attributes, Renderer } from './types'

/** So many places are tried for each dot: slivers have few that lie in them. */
const tries = 40
/** Sides of areas that all these places are held against. A request may want any number of dots. */
const mostSides = 500_000_000

/** Scatters a dot over an area for so many of something, each field in its own colour, as the page does. */
export default function paintDots(
  context: SKRSContext2D,
  { dpi }: View,
  features: { shape: Shape; attributes: Attributes }[],
  { fields = [], dotValue, dotSize }: Renderer,
) {
  const radius = ((Number(dotSize) || 2) * dpi) / 96 / 2
  let sides = 0
  for (const { shape, attributes } of features) {
    const { lines } = shape
    const length = lines.reduce((sum, line) => sum + line.length / 2, 0)
    const counts = fields.map(({ name }) =>
      Math.max(0, Math.round((numberOf(attributes, name) ?? 0) / (Number(dotValue) || 1))),
    )
    const next = chance(counts.reduce((sum, count) => sum + count, 1))
    const [left, top, right, bottom] = boundsOf(lines)
    for (const [index, count] of counts.entries()) {
      context.beginPath()
      let missing = count
      for (let trial = count * tries; missing && trial > 0; trial--) {
        sides += length
        if (sides > mostSides) throw new RangeError('The layer has too many dots.')
        const [x, y] = [left + next() * (right - left), bottom - next() * (bottom - top)]
        if (!isInside(lines, x, y)) continue
        missing--
        context.moveTo(x + radius, y)
        context.arc(x, y, radius, 0, 2 * Math.PI)
      }
      context.fillStyle = css(fields[index].color)
      context.fill()
    }
  }
}

function isInside(lines: Float64Array[], x: number, y: number): boolean {
  let inside = false
  for (const line of lines) {
    for (let i = 2; i < line.length; i += 2) {
      const [ax, ay, bx, by] = [line[i - 2], line[i - 1], line[i], line[i + 1]]
      if (ay > y !== by > y && x < ax + ((y - ay) / (by - ay)) * (bx - ax)) inside = !inside
    }
  }
  return inside
}

/** Numbers from 0 to 1 without an order that one could see, but always the same ones after a seed. */
function chance(seed: number): () => number {
  let state = Math.imul(seed, 0x9e3779b1)
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
