/** The services measure symbols in points, the page in pixels. */
export function toPixels(points: number): number {
  return roundLength((points * 96) / 72)
}

export function toPoints(pixels: number): number {
  return roundLength((pixels * 72) / 96)
}

/** Rounds a converted length, so that converting it back returns 10 and not 9.999999. */
function roundLength(value: number): number {
  return Math.round(value * 1e6) / 1e6
}

/** Converts a length to pixels. It can be a number of pixels, "12px", "9pt", or "1em". */
export function parseLength(value: number | string): number {
  if (typeof value === 'number') return value
  const number = Number.parseFloat(value)
  if (value.endsWith('pt')) return toPixels(number)
  if (value.endsWith('em')) return number * 16
  return number
}
