import type SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import type { LineStyle } from '../../symbols/SimpleLineSymbol'

export interface Stroke {
  color: string
  width: number
  dashes: number[]
  cap: CanvasLineCap
  join: CanvasLineJoin
  miterLimit: number
}

/** Lengths of strokes and gaps, in widths of the line. */
const dashes: Partial<Record<LineStyle, number[]>> = {
  dash: [4, 3],
  dot: [1, 3],
  dashdot: [4, 3, 1, 3],
  dashdotdot: [4, 3, 1, 3, 1, 3],
  longdash: [8, 3],
  longdashdot: [8, 3, 1, 3],
  shortdash: [4, 1],
  shortdot: [1, 1],
  shortdashdot: [4, 1, 1, 1],
  shortdashdotdot: [4, 1, 1, 1, 1, 1],
}

export function strokeOf(symbol: SimpleLineSymbol | null | undefined): Stroke | null {
  const stroke = symbol?.getStroke()
  if (!stroke?.color.a) return null
  const { color, style, width, cap, join } = stroke
  return {
    color: color.toCss(true),
    width,
    // A hairline's dots would melt into a grey line.
    dashes: (dashes[style] ?? []).map((length) => length * Math.max(1, width)),
    cap: cap as CanvasLineCap,
    join: join as CanvasLineJoin,
    miterLimit: 'miterLimit' in stroke ? Number(stroke.miterLimit) : 10,
  }
}

export function useStroke(context: CanvasRenderingContext2D, stroke: Stroke): void {
  context.strokeStyle = stroke.color
  context.lineWidth = stroke.width
  context.lineCap = stroke.cap
  context.lineJoin = stroke.join
  context.miterLimit = stroke.miterLimit
  context.setLineDash(stroke.dashes)
}
