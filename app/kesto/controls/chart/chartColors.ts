/** People with red-green color blindness can distinguish these, too. */
const defaultPalette = [
  '#3b82c4',
  '#e69f00',
  '#2a9d8f',
  '#c8553d',
  '#8e6bbf',
  '#8a95a3',
  '#d9c33c',
  '#1f5a8a',
]

type RGB = number[]

/**
 * Returns `count` colors: steps between two given ones, or a longer list that repeats. Each repetition is lighter or
 * darker, so that neighbors differ where the list starts again.
 */
export default function chartColors(colors: string[] | undefined, count: number): string[] {
  const palette = colors?.length ? colors : defaultPalette
  if (palette.length === 2) {
    const [from, to] = palette.map(parseHex) as [RGB, RGB]
    return Array.from({ length: count }, (_, index) => toHex(mix(from, to, index / Math.max(1, count - 1))))
  }
  return Array.from({ length: count }, (_, index) => {
    const color = palette[index % palette.length]!
    const repetition = Math.floor(index / palette.length)
    if (!repetition || palette.length === 1) return color
    const shade = repetition % 2 ? [255, 255, 255] : [0, 0, 0]
    return toHex(mix(parseHex(color), shade, 0.3 + 0.15 * (Math.floor((repetition - 1) / 2) % 3)))
  })
}

function parseHex(color: string): RGB {
  return [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16))
}

function toHex(color: RGB): string {
  return '#' + color.map((channel) => Math.round(channel).toString(16).padStart(2, '0')).join('')
}

function mix(from: RGB, to: RGB, fraction: number): RGB {
  return from.map((value, index) => value + (to[index]! - value) * fraction)
}
