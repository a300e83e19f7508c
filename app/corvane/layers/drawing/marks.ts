import type MapSymbol from '../../symbols/MapSymbol'
import type PictureMarkerSymbol from '../../symbols/PictureMarkerSymbol'
import SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import type SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'
import { isMarker, isOpen, isPicture, isText, markerShape } from '../../symbols/shapes'
import { type Box, type Form, formOf } from './paths'
import { pictureAt } from './pictures'
import { scratch } from './scratch'
import { type Stroke, strokeOf, useStroke } from './strokes'
import { textMark } from './texts'

/** What is drawn at a point. Its coordinates are relative to the point, before rotation. */
export interface Mark {
  box: Box
  paint(context: CanvasRenderingContext2D): void
  /** Whether the mark covers a pixel near the origin. Without this function, the whole box counts. */
  contains?(x: number, y: number): boolean
}

export function markOf(symbol: MapSymbol, whenReady: () => void): Mark | null {
  if (isMarker(symbol)) return formMark(symbol)
  if (isPicture(symbol)) return pictureMark(symbol, whenReady)
  return isText(symbol) ? textMark(symbol) : null
}

function pictureMark({ url, width, height }: PictureMarkerSymbol, whenReady: () => void): Mark {
  const [x, y] = [-width / 2, -height / 2]
  return {
    box: [x, y, -x, -y],
    paint(context) {
      const image = url ? pictureAt(url, whenReady) : null
      if (image) context.drawImage(image, x, y, width, height)
    },
  }
}

function formMark(symbol: SimpleMarkerSymbol): Mark {
  const { color, style, size } = symbol
  const shape = markerShape(symbol) as Parameters<typeof formOf>[0]
  const form = style === 'path' ? fitted(formOf(shape), size) : formOf(shape)
  const stroke = rimOf(symbol)
  const fill = !isOpen(symbol) && color ? color.toCss(true) : null
  const rim = (stroke?.width ?? 0) / 2
  const [left, top, right, bottom] = form.box
  return {
    box: [left - rim, top - rim, right + rim, bottom + rim],
    paint(context) {
      if (fill) {
        context.fillStyle = fill
        context.fill(form.path)
      }
      if (stroke) {
        useStroke(context, stroke)
        context.stroke(form.path)
      }
    },
    contains(x, y) {
      const context = scratch()
      if (fill && context.isPointInPath(form.path, x, y)) return true
      context.setLineDash([])
      // A thin line is hard to hit.
      context.lineWidth = (stroke?.width ?? 0) + 4
      return context.isPointInStroke(form.path, x, y)
    },
  }
}

/** A marker's outline. Crosses without one are drawn in the marker's color. */
export function rimOf(symbol: SimpleMarkerSymbol): Stroke | null {
  const { outline, color } = symbol
  return strokeOf(outline ?? (isOpen(symbol) ? new SimpleLineSymbol('solid', color, 1) : null))
}

/** Scales a path to the symbol's size and centers it on the origin. */
export function fitted(
  { path, box: [left, top, right, bottom] }: Form,
  size: number,
): Form & { fit: DOMMatrix } {
  const scale = size / (Math.max(right - left, bottom - top) || 1)
  const fit = new DOMMatrix().scale(scale).translate(-(left + right) / 2, -(top + bottom) / 2)
  const scaled = new Path2D()
  scaled.addPath(path, fit)
  const [x, y] = [((right - left) * scale) / 2, ((bottom - top) * scale) / 2]
  return { path: scaled, box: [-x, -y, x, y], fit }
}
