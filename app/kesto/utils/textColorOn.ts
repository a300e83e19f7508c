import Color from 'corvane/Color'

/** Black or white, whichever is easier to read on a color. */
export default function textColorOn(background: string): string {
  const [red, green, blue] = new Color(background).toRgb().map((value) => {
    const channel = value / 255
    return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue > 0.179 ? '#000' : '#fff'
}
