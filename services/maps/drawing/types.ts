import type { HeatColorOptions } from '../../../rules/drawing/heat'
import type { StoredVariable } from '../../../rules/drawing/variables'
import type { LabelClass as LabelRule } from '../../../rules/labels/readLabel'

/** Red, green, blue, and alpha, from 0 to 255. */
export type Color = number[]

export interface LineSymbol {
  type: 'corvaneSLS'
  style?: string
  color?: Color | null
  /** In points, like all sizes in symbols. */
  width?: number
  /** For an outline whose color had to be sent without its opacity. */
  opacity?: number
}

export interface PlacedSymbol {
  /** Degrees clockwise. */
  angle?: number
  xoffset?: number
  yoffset?: number
}

export interface MarkerSymbol extends PlacedSymbol {
  type: 'corvaneSMS'
  style?: string
  color?: Color | null
  size?: number
  outline?: LineSymbol | null
  /** The outline of a custom marker, as an SVG path. */
  path?: string
}

export interface PictureSymbol extends PlacedSymbol {
  type: 'corvanePMS'
  imageData?: string
  url?: string
  contentType?: string
  width?: number
  height?: number
}

export interface FillSymbol {
  type: 'corvaneSFS'
  style?: string
  color?: Color | null
  outline?: LineSymbol | null
}

export interface PictureFillSymbol extends Omit<PictureSymbol, 'type'> {
  type: 'corvanePFS'
  outline?: LineSymbol | null
}

export interface TextSymbol extends PlacedSymbol {
  type: 'corvaneTS'
  text?: string
  color?: Color | null
  haloColor?: Color | null
  haloSize?: number
  backgroundColor?: Color | null
  borderLineColor?: Color | null
  borderLineSize?: number
  horizontalAlignment?: 'left' | 'center' | 'right'
  verticalAlignment?: 'baseline' | 'top' | 'middle' | 'bottom'
  rightToLeft?: boolean
  /** Rotates each letter by 90 degrees. */
  rotated?: boolean
  kerning?: boolean
  font?: { family?: string; size?: number; style?: string; weight?: string; decoration?: string }
}

export type MapSymbol =
  LineSymbol | MarkerSymbol | PictureSymbol | FillSymbol | PictureFillSymbol | TextSymbol

export interface Renderer extends HeatColorOptions<Color> {
  type?: string
  symbol?: MapSymbol
  label?: string
  defaultSymbol?: MapSymbol | null
  defaultLabel?: string
  field?: string
  field1?: string
  field2?: string | null
  field3?: string | null
  fieldDelimiter?: string
  uniqueValueInfos?: { value: string | number; label?: string; symbol: MapSymbol }[]
  minValue?: number
  normalizationType?: string
  normalizationField?: string | null
  normalizationTotal?: number
  classBreakInfos?: { classMinValue?: number; classMaxValue: number; label?: string; symbol: MapSymbol }[]
  visualVariables?: (StoredVariable<Color> & { field?: string })[]
  rotationExpression?: string
  rotationType?: 'arithmetic' | 'geographic'
  /** For heat maps. The default for the maximum is the intensity at the densest location. */
  blurRadius?: number
  minPixelIntensity?: number
  maxPixelIntensity?: number
  /** The intensity for the last color on the screen, if there is no maximum. */
  peak?: number
  /** For maps with scattered dots: how much one dot stands for, and its size in pixels on the screen. */
  dotValue?: number
  dotSize?: number
  fields?: { name: string; alias?: string; color: Color }[]
  legendOptions?: { valueUnit?: string; dotCoverage?: number }
  backgroundColor?: Color | null
  outline?: LineSymbol | null
}

export interface LabelClass extends LabelRule {
  labelPlacement?: string
  symbol?: TextSymbol
  minScale?: number
  maxScale?: number
}

export interface DrawingInfo {
  renderer?: Renderer
  labelingInfo?: LabelClass[] | null
  /** In percent. */
  transparency?: number
}

export type Attributes = Record<string, string | number | boolean | null | undefined>
