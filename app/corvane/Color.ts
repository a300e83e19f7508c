export type ColorJSON = [red: number, green: number, blue: number, alpha: number]

/** A color name, "#rrggbb", "rgb(...)", or a list of red, green, blue, and alpha, which goes from 0 to 1. */
export type ColorValue = Color | string | readonly number[] | { r: number; g: number; b: number; a?: number }

/** Red, green and blue from 0 to 255, alpha from 0 to 1. */
export default class Color {
  readonly declaredClass = 'corvane.Color'
  r = 255
  g = 255
  b = 255
  a = 1

  constructor(value?: ColorValue | null) {
    if (value != null) this.setColor(value)
  }

  setColor(value: ColorValue): this {
    const [r = 0, g = 0, b = 0, a = 1] =
      typeof value === 'string'
        ? parse(value)
        : 'r' in value
          ? [value.r, value.g, value.b, value.a]
          : value.map(Number)
    Object.assign(this, { r, g, b, a })
    return this
  }

  toHex(): string {
    return '#' + this.toRgb().map(toHexPair).join('')
  }

  toCss(includeAlpha = false): string {
    const parts = this.toRgb().map(Math.round)
    return includeAlpha ? `rgba(${[...parts, this.a].join(', ')})` : `rgb(${parts.join(', ')})`
  }

  toRgb(): [number, number, number] {
    return [this.r, this.g, this.b]
  }

  toRgba(): [number, number, number, number] {
    return [this.r, this.g, this.b, this.a]
  }

  toString(): string {
    return this.toCss(true)
  }

  /** In JSON, alpha goes from 0 to 255, too. */
  toJson(): ColorJSON {
    return [Math.round(this.r), Math.round(this.g), Math.round(this.b), Math.round(this.a * 255)]
  }

  static fromJson(json: readonly number[]): Color
  static fromJson(json: readonly number[] | null | undefined): Color | null
  static fromJson(json: readonly number[] | null | undefined): Color | null {
    if (!json) return null
    const [r = 0, g = 0, b = 0, a = 255] = json
    return new Color([r, g, b, a / 255])
  }

  /** Mixes two colors. `fraction` is the share of the second one, from 0 to 1. */
  static blendColors(start: Color, end: Color, fraction: number): Color {
    const to = end.toRgba()
    return new Color(start.toRgba().map((value, i) => value + (to[i]! - value) * fraction))
  }
}

function toHexPair(value: number): string {
  return Math.round(Math.min(255, Math.max(0, value)))
    .toString(16)
    .padStart(2, '0')
}

let context: CanvasRenderingContext2D | null = null

/** Lets the browser parse the color, because it knows every notation. */
function parse(text: string): number[] {
  context ??= document.createElement('canvas').getContext('2d')!
  context.fillStyle = '#000'
  context.fillStyle = text
  const normalized = context.fillStyle
  if (normalized[0] === '#')
    return [1, 3, 5].map((start) => Number.parseInt(normalized.slice(start, start + 2), 16))
  return (normalized.match(/[\d.]+/g) ?? []).map(Number)
}
