import type Color from '../../Color'
import { createLook } from '../../layers/drawing/looks'
import type MapSymbol from '../../symbols/MapSymbol'
import { drawSymbol, type VectorShape } from '../../symbols/preview'
import { isMarker, isPicture, isText } from '../../symbols/shapes'
import toolShapes from '../../symbols/toolShapes'
import { isPaleSymbol } from './pale'

/** The minimum and maximum width and height of a swatch in pixels. */
const [minSize, maxSize] = [30, 125]
/** Sample text for symbols whose text comes from the data. */
const defaultText = 'Aa'

export interface SwatchOptions {
  /** The layer's opacity. */
  opacity?: number
  /** Replaces the symbol's own color. */
  color?: Color | null
  template?: { drawingTool: string } | null
  shape?: VectorShape | null
}

/** Draws a symbol for a legend, in its original size if that fits. */
export default function createSwatch(symbol: MapSymbol, options: SwatchOptions = {}): SVGSVGElement {
  const { opacity = 1, color, template } = options
  const drawnSymbol =
    isText(symbol) && !symbol.text ? Object.assign(Object.create(symbol), { text: defaultText }) : symbol
  const shape = options.shape ?? toolShapes[template?.drawingTool ?? ''] ?? null
  const isPictureFill = symbol.type === 'picturefillsymbol'
  const image = drawSymbol(drawnSymbol, {
    ...getSwatchSize(drawnSymbol),
    color,
    shape,
    ...(!isPictureFill && { opacity }),
  })
  if (isPictureFill) image.style.opacity = String(opacity)
  image.classList.toggle('corvaneLegendPale', isPaleSymbol(symbol, color))
  return image
}

export function getSwatchSize(symbol: MapSymbol): { width: number; height: number } {
  const clamp = (size: number) => Math.min(Math.max(minSize, size), maxSize)
  if (isMarker(symbol)) return { width: clamp(symbol.size + 12), height: clamp(symbol.size + 12) }
  if (isPicture(symbol))
    return { width: clamp(symbol.width), height: Math.min(symbol.height || minSize, maxSize) }
  if (!isText(symbol)) return { width: minSize, height: minSize }
  const [left, top, right, bottom] = createLook(symbol, () => {}).mark?.box ?? [0, 0, 0, 0]
  return { width: clamp(right - left + 12), height: clamp(bottom - top + 12) }
}
