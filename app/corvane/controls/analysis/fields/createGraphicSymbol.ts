import type Geometry from '../../../geometry/Geometry'
import { fromJson } from '../../../symbols/jsonUtils'
import type MapSymbol from '../../../symbols/MapSymbol'

const blue = [43, 108, 176, 255]
const line = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: blue, width: 2 }
const outline = { ...line, color: [255, 255, 255, 255] }
const marker = { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 12, color: blue, outline }
const fill = { type: 'corvaneSFS', style: 'corvaneSFSSolid', color: [43, 108, 176, 40], outline: line }

/** The symbol for what the user has drawn or selected for a tool. */
export function createGraphicSymbol({ type }: Geometry): MapSymbol {
  return fromJson(/point/.test(type) ? marker : type === 'polyline' ? line : fill)!
}
