import type Geometry from 'corvane/geometry/Geometry'
import Graphic from 'corvane/graphic'
import Font from 'corvane/symbols/Font'
import TextSymbol from 'corvane/symbols/TextSymbol'
import { localizeNumber } from 'kesto/utils/texts'
import isolateText from 'toolkit/isolateText'
import type { Measurements } from './measure'

/** Creates a label with a drawing's measurements, at its center. */
export default function createLabel(
  geometry: Geometry,
  { length, area }: Measurements,
  distanceUnit: string,
  areaUnit: string,
): Graphic {
  const sizes = [`${formatSize(length)} ${distanceUnit}`]
  if (area !== undefined) sizes.unshift(`${formatSize(area)} ${areaUnit}`)
  const font = new Font('16px', Font.STYLE_ITALIC, Font.VARIANT_NORMAL, Font.WEIGHT_BOLD, 'Courier')
  // The light halo keeps the text readable on dark maps.
  const symbol = new TextSymbol(sizes.map(isolateText).join('    '), font, 'black')
    .setHaloColor('#fff')
    .setHaloSize(1.5)
  return new Graphic(geometry.getExtent()!.getCenter(), symbol)
}

/** Rounds to one decimal place, or below 1 to two significant digits. */
function formatSize(size: number): string {
  return localizeNumber(size < 1 ? Number(size.toPrecision(2)) : Math.round(size * 10) / 10)!
}
