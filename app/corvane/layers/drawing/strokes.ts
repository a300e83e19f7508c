import { dashes } from 'rules/drawing/forms'
import type SimpleLineSymbol from '../../symbols/SimpleLineSymbol'

export interface Stroke {
  color: string
  width: number
  dashes: number[]
  cap: CanvasLineCap
  join: CanvasLineJoin
  miterLimit: number
}

export function strokeOf(symbol: SimpleLineSymbol | null | undefined): Stroke | null {
  const stroke = symbol?.getStroke()
  if (!stroke?.color.a) return null
  const { color, style, width, cap, join } = stroke
  return {
    color: color.toCss(true),
    width,
    // On lines thinner than a pixel, smaller dots would blur into a gray line.
    dashes: (dashes[style] ?? []).map((length) => length * Math.max(1, width)),
    cap: cap as CanvasLineCap,
    join: join as CanvasLineJoin,
    miterLimit: 'miterLimit' in stroke ? Number(stroke.miterLimit) : 10,
  }
}

export function applyStroke(context: CanvasRenderingContext2D, stroke: Stroke): void {
  context.strokeStyle = stroke.color
  context.lineWidth = stroke.width
  context.lineCap = stroke.cap
  context.lineJoin = stroke.join
  context.miterLimit = stroke.miterLimit
  context.setLineDash(stroke.dashes)
}
