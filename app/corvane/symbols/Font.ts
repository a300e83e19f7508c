import { defaultSizes } from 'rules/drawing/symbols'
import { parseLength, toPixels, toPoints } from './units'

export interface FontJSON {
  family?: string
  /** Points. */
  size?: number
  style?: string
  weight?: string
  decoration?: string
}

/** Generic families at the end of a list, which every browser supports. */
const genericFamily = /(^|,)\s*(serif|sans-serif|monospace|cursive|fantasy|system-ui)\s*$/i

export default class Font {
  static readonly STYLE_ITALIC = 'italic'
  static readonly VARIANT_NORMAL = 'normal'
  static readonly WEIGHT_BOLD = 'bold'

  readonly declaredClass = 'corvane.symbol.Font'
  /** Pixels. */
  size: number
  decoration = 'none'

  constructor(
    size: number | string = toPixels(defaultSizes.text),
    public style = 'normal',
    public variant = 'normal',
    public weight = 'normal',
    public family = 'serif',
  ) {
    this.size = parseLength(size)
  }

  setSize(size: number | string): this {
    this.size = parseLength(size)
    return this
  }

  setStyle(style: string): this {
    this.style = style
    return this
  }

  setWeight(weight: string): this {
    this.weight = weight
    return this
  }

  setDecoration(decoration: string): this {
    this.decoration = decoration
    return this
  }

  /**
   * The font for style sheets and canvases. Without a fallback, some browsers replace missing fonts with a serif one.
   */
  toCss(): string {
    const quoted = /^[\w-]+$|["',]/.test(this.family) ? this.family : `"${this.family}"`
    const family = genericFamily.test(quoted) ? quoted : `${quoted}, sans-serif`
    return `${this.style} ${this.variant} ${this.weight} ${this.size}px ${family}`
  }

  toJson(): FontJSON {
    const { family, size, style, weight, decoration } = this
    return { family, size: toPoints(size), style, weight, decoration }
  }

  static fromJson({
    size = defaultSizes.text,
    style,
    weight,
    family = 'sans-serif',
    decoration,
  }: FontJSON): Font {
    return new Font(toPixels(size), style, undefined, weight, family).setDecoration(decoration ?? 'none')
  }
}
