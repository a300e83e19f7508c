import Color from '../../Color'
import type DotDensityRenderer from '../../renderers/DotDensityRenderer'
import type HeatmapRenderer from '../../renderers/HeatmapRenderer'
import type { Visuals } from '../../renderers/visualVariables'
import type MapSymbol from '../../symbols/MapSymbol'
import type MarkerSymbol from '../../symbols/MarkerSymbol'
import { isFill, isLine, isMarker, isPicture, isText } from '../../symbols/shapes'
import { type Fill, fillOf, pictureFillOf } from './fills'
import { type Mark, markOf } from './marks'
import type { Print } from './pixels'
import { type Stroke, strokeOf } from './strokes'

/** How a symbol is drawn: worked out once and used for all graphics that have it. */
export interface Look {
  /** On points. */
  mark: Mark | null
  /** The mark's turn in radians, and its offset in pixels. */
  angle: number
  x: number
  y: number
  /** On lines and around areas. */
  stroke: Stroke | null
  /** In areas. */
  fill: Fill | null
  /** How many pixels a drawing may reach beyond its geometry. */
  reach: number
  /** The mark's finished picture for layers of many points. */
  stamp?: Stamp
  /** The same as pixels; none when its picture can't be read. */
  print?: Print | null
  /** In a picture of many places it only adds to their heat. */
  heat?: HeatmapRenderer
  /** Scattered over areas. */
  dots?: DotDensityRenderer
  uses: number
}

export interface Stamp {
  image: ImageBitmap
  /** How far from its left and top edge the place lies, in its own pixels. */
  side: number
  ratio: number
}

export function lookOf(symbol: MapSymbol, whenReady: () => void): Look {
  const mark = markOf(symbol, whenReady)
  const { angle = 0, xoffset = 0, yoffset = 0 } = mark ? (symbol as MarkerSymbol) : {}
  const stroke = isLine(symbol) ? strokeOf(symbol) : isFill(symbol) ? strokeOf(symbol.outline) : null
  const fill = !isFill(symbol)
    ? null
    : symbol.type === 'simplefillsymbol'
      ? fillOf(symbol)
      : pictureFillOf(symbol, whenReady)
  const [left, top, right, bottom] = mark?.box ?? [0, 0, 0, 0]
  const far = Math.hypot(Math.max(-left, right), Math.max(-top, bottom))
  return {
    mark,
    stroke,
    fill,
    uses: 0,
    angle: (angle * Math.PI) / 180,
    x: xoffset,
    y: -yoffset,
    reach: far + Math.hypot(xoffset, yoffset) + (stroke?.width ?? 0),
  }
}

/** The looks of a layer's symbols. */
export default class Looks {
  #looks = new WeakMap<MapSymbol, Map<string, Look>>()

  /** `whenReady` is called when a picture has come that a look was waiting for. */
  constructor(private whenReady: () => void) {}

  /** A symbol that was changed gets a new look. */
  forget(symbol: MapSymbol): void {
    this.#looks.delete(symbol)
  }

  clear(): void {
    this.#looks = new WeakMap()
  }

  get(symbol: MapSymbol, visuals?: Visuals | null): Look {
    const key = visuals ? keyOf(visuals) : ''
    let variants = this.#looks.get(symbol)
    if (!variants) this.#looks.set(symbol, (variants = new Map()))
    let look = variants.get(key)
    if (!look)
      variants.set(key, (look = lookOf(visuals ? withVisuals(symbol, visuals) : symbol, this.whenReady)))
    return look
  }
}

function keyOf({ color, size, opacity, rotation, outlineWidth }: Visuals): string {
  return `${color ?? ''}|${size ?? ''}|${opacity ?? ''}|${rotation ?? ''}|${outlineWidth ?? ''}`
}

/** A copy of a symbol with what a feature's values say of it. */
export function withVisuals<T extends MapSymbol>(symbol: T, visuals: Visuals): T {
  const { color, size, opacity, rotation, outlineWidth } = visuals
  const copy = copyOf(symbol)
  if (color) copy.color = color
  if (opacity != null && copy.color) {
    copy.color = new Color(copy.color)
    copy.color.a *= opacity
  }
  if (size != null) resize(copy, size)
  if (rotation != null && 'angle' in copy) (copy as unknown as MarkerSymbol).angle += rotation
  if ((isFill(copy) || isMarker(copy)) && copy.outline) {
    if (outlineWidth != null) copy.outline = copyOf(copy.outline).setWidth(outlineWidth)
    if (opacity != null && copy.outline.color) {
      copy.outline = copyOf(copy.outline)
      copy.outline.color = new Color(copy.outline.color)
      copy.outline.color!.a *= opacity
    }
  }
  return copy
}

/** Gives a symbol a size in pixels: a marker's diameter, a line's width, a text's height. */
export function resize(symbol: MapSymbol, size: number): void {
  if (isMarker(symbol)) symbol.size = size
  else if (isPicture(symbol)) {
    symbol.width = (symbol.width / (symbol.height || 1)) * size
    symbol.height = size
  } else if (isLine(symbol)) symbol.width = size
  else if (isText(symbol)) symbol.font = copyOf(symbol.font).setSize(size)
}

function copyOf<T extends object>(value: T): T {
  return Object.assign(Object.create(Object.getPrototypeOf(value)), value)
}
