import type Geometry from 'corvane/geometry/Geometry'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'

const createLine = (alpha: number, width: number) => ({
  type: 'corvaneSLS',
  style: 'corvaneSLSSolid',
  color: [0, 0, 255, alpha],
  width,
})

/** The symbols for reported features and shapes. */
export const pointSymbol = fromJson({
  type: 'corvaneSMS',
  style: 'corvaneSMSCircle',
  size: 12,
  xoffset: 0,
  yoffset: 0,
  color: [0, 0, 255, 51],
  outline: createLine(128, 1),
})!
export const lineSymbol = fromJson(createLine(51, 2))!
export const polygonSymbol = fromJson({
  type: 'corvaneSFS',
  style: 'corvaneSFSSolid',
  color: [0, 0, 255, 26],
  outline: createLine(128, 1),
})!

export function symbolOf({ type }: Geometry): MapSymbol {
  if (type === 'polyline') return lineSymbol
  return type === 'polygon' || type === 'extent' ? polygonSymbol : pointSymbol
}
