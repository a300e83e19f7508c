import type { HeatColours } from '../../../rules/drawing/heat'
import type { StoredVariable } from '../../../rules/drawing/variables'
import type { LabelClass as LabelRule } from '../../../rules/labels/readLabel'

/** Red, green, blue and alpha, up to 255. */
export type Color = number[]

export interface LineSymbol {
  type: 'corvaneSLS'
  style?: string
  color?: Color | null
  /** In points, like all measures of symbols. */
  width?: number
  /** Of an outline whose colour had to be sent as if it were solid. */
  opacity?: number
}

export interface Placed {
  /** Degrees clockwise. */
  angle?: number
  xoffset?: number
  yoffset?: number
}

export interface MarkerSymbol extends Placed {
  type: 'corvaneSMS'
  style?: string
  color?: Color | null
  size?: number
  outline?: LineSymbol | null
  /** The course of a marker of its own shape, as in an SVG file. */
  path?: string
}

export interface PictureSymbol extends Placed {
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

export interface TextSymbol extends Placed {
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
  /** Each letter for itself, by a quarter. */
  rotated?: boolean
  kerning?: boolean
  font?: { family?: string; size?: number; style?: string; weight?: string; decoration?: string }
}

export type MapSymbol =
  LineSymbol | MarkerSymbol | PictureSymbol | FillSymbol | PictureFillSymbol | TextSymbol

export interface Renderer extends HeatColours<Color> {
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
  /** Of a heat map. Without the largest intensity, that is the densest place. */
  blurRadius?: number
  minPixelIntensity?: number
  maxPixelIntensity?: number
  /** What one dot stands for, of those that are scattered over areas, and its size in pixels of the screen. */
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
  /** Per cent. */
  transparency?: number
}

export type Attributes = Record<string, string | number | boolean | null | undefined>
