import { withVisuals as adapted } from 'rules/drawing/symbols'
import type DotDensityRenderer from '../../renderers/DotDensityRenderer'
import type HeatmapRenderer from '../../renderers/HeatmapRenderer'
import { colours, type Visuals } from '../../renderers/visualVariables'
import type MapSymbol from '../../symbols/MapSymbol'
import type MarkerSymbol from '../../symbols/MarkerSymbol'
import { isFill, isLine } from '../../symbols/shapes'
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
  return adapted(symbol, visuals, colours)
}
