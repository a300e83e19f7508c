import type Geometry from 'corvane/geometry/Geometry'
import Graphic from 'corvane/graphic'
import Font from 'corvane/symbols/Font'
import TextSymbol from 'corvane/symbols/TextSymbol'
import { localizeNumber } from 'kesto/utils/texts'
import type { Measured } from './measure'

/** The sizes of a drawing, in the middle of it. */
export default function labelOf(
  geometry: Geometry,
  { length, area }: Measured,
  distanceUnit: string,
  areaUnit: string,
): Graphic {
  const sizes = [`${write(length)} ${distanceUnit}`]
  if (area !== undefined) sizes.unshift(`${write(area)} ${areaUnit}`)
  const font = new Font('16px', Font.STYLE_ITALIC, Font.VARIANT_NORMAL, Font.WEIGHT_BOLD, 'Courier')
  // The light rim keeps it readable on dark maps.
  const symbol = new TextSymbol(sizes.map(keepTogether).join('    '), font, 'black')
    .setHaloColor('#fff')
    .setHaloSize(1.5)
  return new Graphic(geometry.getExtent()!.getCenter(), symbol)
}

/** Among texts from right to left, a unit in other letters would leave its number. */
function keepTogether(size: string): string {
  return isRTL ? `\u2068${size}\u2069` : size
}

/** To one decimal place; what would be nothing then, to two digits that count. */
function write(size: number): string {
  return localizeNumber(Math.round(size * 10) / 10 || Number(size.toPrecision(2)))!
}
