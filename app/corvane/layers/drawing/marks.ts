import type MapSymbol from '../../symbols/MapSymbol'
import type PictureMarkerSymbol from '../../symbols/PictureMarkerSymbol'
import SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import type SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'
import { isMarker, isOpen, isPicture, isText, markerShape } from '../../symbols/shapes'
import { type Box, createMarkerPath, type MarkerPath } from './paths'
import { getScratchContext } from './scratch'
import { applyStroke, type Stroke, strokeOf } from './strokes'
import { getSymbolImage } from './symbolImages'
import { textMark } from './texts'

/** What is drawn at a point. Its coordinates are relative to the point, before rotation. */
export interface Mark {
  box: Box
  paint(context: CanvasRenderingContext2D): void
  /** Whether the mark covers a pixel near the origin. Without this function, the whole box counts. */
  contains?(x: number, y: number): boolean
}

export function createMark(symbol: MapSymbol, whenReady: () => void): Mark | null {
  if (isMarker(symbol)) return shapeMark(symbol)
  if (isPicture(symbol)) return imageMark(symbol, whenReady)
  return isText(symbol) ? textMark(symbol) : null
}

function imageMark({ url, width, height }: PictureMarkerSymbol, whenReady: () => void): Mark {
  const [x, y] = [-width / 2, -height / 2]
  return {
    box: [x, y, -x, -y],
    paint(context) {
      const image = url ? getSymbolImage(url, whenReady) : null
      if (image) context.drawImage(image, x, y, width, height)
    },
  }
}

function shapeMark(symbol: SimpleMarkerSymbol): Mark {
  const { color, style, size } = symbol
  const shape = markerShape(symbol) as Parameters<typeof createMarkerPath>[0]
  const marker = style === 'path' ? fitToSize(createMarkerPath(shape), size) : createMarkerPath(shape)
  const stroke = getOutline(symbol)
  const fill = !isOpen(symbol) && color ? color.toCss(true) : null
  const halfWidth = (stroke?.width ?? 0) / 2
  const [left, top, right, bottom] = marker.box
  return {
    box: [left - halfWidth, top - halfWidth, right + halfWidth, bottom + halfWidth],
    paint(context) {
      if (fill) {
        context.fillStyle = fill
        context.fill(marker.path)
      }
      if (stroke) {
        applyStroke(context, stroke)
        context.stroke(marker.path)
      }
    },
    contains(x, y) {
      const context = getScratchContext()
      // Chrome misses points in a circle that are higher than its center by nothing but a rounding error.
      if (fill && context.isPointInPath(marker.path, x, Math.abs(y) < 1e-3 ? 0 : y)) return true
      context.setLineDash([])
      // A thin line is hard to hit.
      context.lineWidth = (stroke?.width ?? 0) + 4
      return context.isPointInStroke(marker.path, x, y)
    },
  }
}

/** A marker's outline. Crosses without one are drawn in the marker's color. */
export function getOutline(symbol: SimpleMarkerSymbol): Stroke | null {
  const { outline, color } = symbol
  return strokeOf(outline ?? (isOpen(symbol) ? new SimpleLineSymbol('solid', color, 1) : null))
}

/** Scales a path to the symbol's size and centers it on the origin. */
export function fitToSize(
  { path, box: [left, top, right, bottom] }: MarkerPath,
  size: number,
): MarkerPath & { fit: DOMMatrix } {
  const scale = size / (Math.max(right - left, bottom - top) || 1)
  const fit = new DOMMatrix().scale(scale).translate(-(left + right) / 2, -(top + bottom) / 2)
  const scaled = new Path2D()
  scaled.addPath(path, fit)
  const [x, y] = [((right - left) * scale) / 2, ((bottom - top) * scale) / 2]
  return { path: scaled, box: [-x, -y, x, y], fit }
}
