import { withVisuals as adapted } from 'rules/drawing/symbols'
import type DotDensityRenderer from '../../renderers/DotDensityRenderer'
import type HeatmapRenderer from '../../renderers/HeatmapRenderer'
import { colorMath, type Visuals } from '../../renderers/visualVariables'
import type MapSymbol from '../../symbols/MapSymbol'
import type MarkerSymbol from '../../symbols/MarkerSymbol'
import { isFill, isLine } from '../../symbols/shapes'
import { type Fill, fillOf, pictureFillOf } from './fills'
import { createMark, type Mark } from './marks'
import type { MarkPixels } from './pixels'
import { type Stroke, strokeOf } from './strokes'

/** How a symbol is drawn. This is determined once and shared by all graphics with the symbol. */
export interface Look {
  /** For points. */
  mark: Mark | null
  /** The mark's rotation in radians, and its offset in pixels. */
  angle: number
  x: number
  y: number
  /** For lines, and around areas. */
  stroke: Stroke | null
  /** For areas. */
  fill: Fill | null
  /** How many pixels a drawing may reach beyond its geometry. */
  reach: number
  /** The mark as a finished image, for layers with many points. */
  bitmap?: MarkBitmap
  /** The mark's pixels; null if its image can't be read. */
  markPixels?: MarkPixels | null
  /** Set if points only add to this renderer's heat map. */
  heat?: HeatmapRenderer
  /** Set if this renderer scatters dots over areas. */
  dots?: DotDensityRenderer
  useCount: number
}

export interface MarkBitmap {
  image: ImageBitmap
  /** The distance from the image's left and top edges to the point, in the image's own pixels. */
  halfSize: number
  ratio: number
}

export function createLook(symbol: MapSymbol, whenReady: () => void): Look {
  const mark = createMark(symbol, whenReady)
  const { angle = 0, xoffset = 0, yoffset = 0 } = mark ? (symbol as MarkerSymbol) : {}
  const stroke = isLine(symbol) ? strokeOf(symbol) : isFill(symbol) ? strokeOf(symbol.outline) : null
  const fill = !isFill(symbol)
    ? null
    : symbol.type === 'simplefillsymbol'
      ? fillOf(symbol)
      : pictureFillOf(symbol, whenReady)
  const [left, top, right, bottom] = mark?.box ?? [0, 0, 0, 0]
  const markReach = Math.hypot(Math.max(-left, right), Math.max(-top, bottom))
  return {
    mark,
    stroke,
    fill,
    useCount: 0,
    angle: (angle * Math.PI) / 180,
    x: xoffset,
    y: -yoffset,
    reach: markReach + Math.hypot(xoffset, yoffset) + (stroke?.width ?? 0),
  }
}

/** Caches the looks of a layer's symbols. */
export default class LookCache {
  #looks = new WeakMap<MapSymbol, Map<string, Look>>()

  /** `whenReady` is called when an image has loaded that a look was waiting for. */
  constructor(private whenReady: () => void) {}

  /** Discards the looks of a symbol that has changed. */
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
      variants.set(key, (look = createLook(visuals ? withVisuals(symbol, visuals) : symbol, this.whenReady)))
    return look
  }
}

function keyOf({ color, size, opacity, rotation, outlineWidth }: Visuals): string {
  return `${color ?? ''}|${size ?? ''}|${opacity ?? ''}|${rotation ?? ''}|${outlineWidth ?? ''}`
}

/** A copy of a symbol with the color, size, and other visuals that a feature's values determine. */
export function withVisuals<T extends MapSymbol>(symbol: T, visuals: Visuals): T {
  return adapted(symbol, visuals, colorMath)
}
