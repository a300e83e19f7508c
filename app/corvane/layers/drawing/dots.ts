import type DotDensityRenderer from '../../renderers/DotDensityRenderer'
import type DrawnShape from './DrawnShape'
import { type Frame, pixelOf } from './Frame'
import { isInside } from './hitTest'

/** So many places are tried for each dot: slivers have few that lie in them. */
const tries = 40

export function paintDots(
  context: CanvasRenderingContext2D,
  frame: Frame,
  shape: DrawnShape,
  renderer: DotDensityRenderer,
  shift: number,
): void {
  const { fields, dotSize } = renderer
  shape.dots ??= scatter(shape, renderer.countsOf(shape.graphic))
  for (const [index, places] of shape.dots.entries()) {
    context.beginPath()
    for (let i = 0; i < places.length; i += 2) {
      const { x, y } = pixelOf(frame, places[i]! + shift, places[i + 1]!)
      if (x < -dotSize || y < -dotSize || x > frame.width + dotSize || y > frame.height + dotSize) continue
      context.moveTo(x + dotSize / 2, y)
      context.arc(x, y, dotSize / 2, 0, 2 * Math.PI)
    }
    context.fillStyle = fields[index]!.color.toCss(true)
    context.fill()
  }
}

/**
 * Places inside an area, the same at every drawing. They are counted from its box, so that they hardly move when
 * its outline comes in more detail.
 */
function scatter({ parts, xmin, ymin, xmax, ymax }: DrawnShape, counts: number[]): number[][] {
  const next = chance(counts.reduce((sum, count) => sum + count, 1))
  return counts.map((count) => {
    const places: number[] = []
    for (let left = count * tries; places.length < 2 * count && left > 0; left--) {
      const [x, y] = [xmin + next() * (xmax - xmin), ymin + next() * (ymax - ymin)]
      if (isInside(parts, x, y)) places.push(x, y)
    }
    return places
  })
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
