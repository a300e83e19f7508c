/** Hue in degrees; saturation and value from 0 to 1. */
export interface HSV {
  h: number
  s: number
  v: number
}

export type RGB = [red: number, green: number, blue: number]

/** Gray has no hue, and black has no saturation. Those keep the previous values, so that the sliders don't jump. */
export function toHsv([red, green, blue]: RGB, previous: HSV = { h: 0, s: 0, v: 0 }): HSV {
  const [r, g, b] = [red / 255, green / 255, blue / 255]
  const v = Math.max(r, g, b)
  const range = v - Math.min(r, g, b)
  if (!v) return { ...previous, v }
  if (!range) return { h: previous.h, s: 0, v }
  const hueSector = v === r ? (g - b) / range : v === g ? (b - r) / range + 2 : (r - g) / range + 4
  return { h: (hueSector * 60 + 360) % 360, s: range / v, v }
}

export function toRgb({ h, s, v }: HSV): RGB {
  const toChannel = (offset: number) => {
    const k = (offset + h / 60) % 6
    return Math.round(255 * (v - v * s * Math.max(0, Math.min(k, 4 - k, 1))))
  }
  return [toChannel(5), toChannel(3), toChannel(1)]
}
