import type Color from '../../Color'
import { lookOf } from '../../layers/drawing/looks'
import type MapSymbol from '../../symbols/MapSymbol'
import { drawSymbol, type Form } from '../../symbols/preview'
import { isMarker, isPicture, isText } from '../../symbols/shapes'
import toolShapes from '../../symbols/toolShapes'
import { isPaleSymbol } from './pale'

/** The minimum and maximum width and height of a swatch in pixels. */
const [least, most] = [30, 125]
/** Sample text for symbols whose text comes from the data. */
const defaultText = 'Aa'

export interface SwatchOptions {
  /** The layer's opacity. */
  opacity?: number
  /** Replaces the symbol's own color. */
  color?: Color | null
  template?: { drawingTool: string } | null
  shape?: Form | null
}

/** Draws a symbol for a legend, in its original size if that fits. */
export default function swatch(symbol: MapSymbol, options: SwatchOptions = {}): SVGSVGElement {
  const { opacity = 1, color, template } = options
  const shown =
    isText(symbol) && !symbol.text ? Object.assign(Object.create(symbol), { text: defaultText }) : symbol
  const shape = options.shape ?? toolShapes[template?.drawingTool ?? ''] ?? null
  const isPictureFill = symbol.type === 'picturefillsymbol'
  const picture = drawSymbol(shown, { ...sizeOf(shown), color, shape, ...(!isPictureFill && { opacity }) })
  if (isPictureFill) picture.style.opacity = String(opacity)
  picture.classList.toggle('corvaneLegendPale', isPaleSymbol(symbol, color))
  return picture
}

export function sizeOf(symbol: MapSymbol): { width: number; height: number } {
  const within = (size: number) => Math.min(Math.max(least, size), most)
  if (isMarker(symbol)) return { width: within(symbol.size + 12), height: within(symbol.size + 12) }
  if (isPicture(symbol))
    return { width: within(symbol.width), height: Math.min(symbol.height || least, most) }
  if (!isText(symbol)) return { width: least, height: least }
  const [left, top, right, bottom] = lookOf(symbol, () => {}).mark?.box ?? [0, 0, 0, 0]
  return { width: within(right - left + 12), height: within(bottom - top + 12) }
}
