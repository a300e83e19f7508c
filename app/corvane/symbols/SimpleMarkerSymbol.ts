import { defaultSizes } from 'rules/drawing/symbols'
import Color, { type ColorValue } from '../Color'
import type { SymbolJSON } from './MapSymbol'
import MarkerSymbol from './MarkerSymbol'
import SimpleLineSymbol from './SimpleLineSymbol'
import { styleFromJson } from './styleNames'
import { toPixels, toPoints } from './units'

const styles = {
  circle: 'Circle',
  square: 'Square',
  cross: 'Cross',
  x: 'X',
  diamond: 'Diamond',
  triangle: 'Triangle',
  path: 'Path',
} as const
export type MarkerStyle = keyof typeof styles

export default class SimpleMarkerSymbol extends MarkerSymbol {
  static readonly STYLE_CIRCLE = 'circle'
  /** Another name for the default style, a filled circle. */
  static readonly STYLE_SOLID = 'circle'
  static readonly STYLE_SQUARE = 'square'

  readonly declaredClass = 'corvane.symbol.SimpleMarkerSymbol'
  readonly type = 'simplemarkersymbol'
  style: MarkerStyle = 'circle'
  outline: SimpleLineSymbol | null = null
  /** The SVG path for the style "path". */
  path: string | null = null

  /** Takes the services' JSON, or a style, a size in pixels, an outline, and a color. */
  constructor(
    styleOrJson?: MarkerStyle | SymbolJSON | null,
    size?: number,
    outline?: SimpleLineSymbol | null,
    color?: ColorValue | null,
  ) {
    super()
    if (styleOrJson && typeof styleOrJson === 'object') {
      this.style = (styleFromJson('corvaneSMS', styleOrJson.style, styles) as MarkerStyle) ?? 'circle'
      this.color = Color.fromJson(styleOrJson.color as number[] | null)
      this.size = toPixels(Number(styleOrJson.size ?? defaultSizes.marker))
      this.outline = styleOrJson.outline ? new SimpleLineSymbol(styleOrJson.outline as SymbolJSON) : null
      this.path = (styleOrJson.path as string) ?? null
      this.readPlacement(styleOrJson)
    } else {
      if (styleOrJson) this.style = styleOrJson
      if (size != null) this.size = size
      this.outline = outline === undefined ? new SimpleLineSymbol() : outline
      this.color = color === null ? null : new Color(color ?? [255, 255, 255, 0.25])
    }
  }

  setOutline(outline: SimpleLineSymbol | null): this {
    this.outline = outline
    return this
  }

  toJson(): SymbolJSON {
    return {
      type: 'corvaneSMS',
      style: 'corvaneSMS' + styles[this.style],
      color: this.color?.toJson() ?? null,
      size: toPoints(this.size),
      ...this.placementToJson(),
      ...(this.path ? { path: this.path } : {}),
      ...(this.outline ? { outline: this.outline.toJson() } : {}),
    }
  }
}
