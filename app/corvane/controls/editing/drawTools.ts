import type FeatureLayer from '../../layers/FeatureLayer'
import FeatureTemplate from '../../layers/FeatureTemplate'
import Draw, { type DrawType } from '../../toolbars/draw'

/** What a feature can be drawn with: the draw toolbar's types, and the area between others. */
export type CreateTool = DrawType | 'autocomplete'

export interface CreateOptions {
  /** Where a template names no tool, the first of these draws it. */
  polylineDrawTools: CreateTool[]
  polygonDrawTools: CreateTool[]
  editAttributesImmediately?: boolean
}

const shapeTools: Record<string, DrawType> = {
  [FeatureTemplate.TOOL_ARROW]: Draw.ARROW,
  [FeatureTemplate.TOOL_LEFT_ARROW]: Draw.LEFT_ARROW,
  [FeatureTemplate.TOOL_RIGHT_ARROW]: Draw.RIGHT_ARROW,
  [FeatureTemplate.TOOL_UP_ARROW]: Draw.UP_ARROW,
  [FeatureTemplate.TOOL_DOWN_ARROW]: Draw.DOWN_ARROW,
  [FeatureTemplate.TOOL_CIRCLE]: Draw.CIRCLE,
  [FeatureTemplate.TOOL_ELLIPSE]: Draw.ELLIPSE,
  [FeatureTemplate.TOOL_TRIANGLE]: Draw.TRIANGLE,
  [FeatureTemplate.TOOL_RECTANGLE]: Draw.RECTANGLE,
}

const plainTools: Record<string, DrawType> = {
  [FeatureTemplate.TOOL_POINT]: Draw.POINT,
  [FeatureTemplate.TOOL_LINE]: Draw.POLYLINE,
  [FeatureTemplate.TOOL_POLYGON]: Draw.POLYGON,
}

/** The draw type of a template's tool that makes a ready shape; none for all other tools. */
export function shapeTool(tool: string | null | undefined): DrawType | undefined {
  return shapeTools[tool ?? '']
}

/** How the features of a layer are drawn, by the tool that their template names. */
export function drawToolFor(
  tool: string | null | undefined,
  { geometryType }: Pick<FeatureLayer, 'geometryType'>,
  { polylineDrawTools, polygonDrawTools }: CreateOptions,
): DrawType {
  // A template of theirs may name the tool of a single point.
  if (geometryType === 'corvaneGeometryMultipoint') return Draw.MULTI_POINT
  const isLine = geometryType === 'corvaneGeometryPolyline'
  const named = shapeTool(tool) ?? plainTools[tool ?? '']
  if (named) return named
  const freehand = isLine ? Draw.FREEHAND_POLYLINE : Draw.FREEHAND_POLYGON
  if (tool === FeatureTemplate.TOOL_FREEHAND) return freehand
  if (!isLine && geometryType !== 'corvaneGeometryPolygon') return Draw.POINT
  const [first] = isLine ? polylineDrawTools : polygonDrawTools
  if (first === freehand) return freehand
  return isLine ? Draw.POLYLINE : Draw.POLYGON
}

/** The same as the toolbar offers it, which tells an area between others from one that is drawn alike. */
export function createToolFor(
  tool: string | null | undefined,
  layer: Pick<FeatureLayer, 'geometryType'>,
  options: CreateOptions,
): CreateTool {
  const isBetween =
    tool === FeatureTemplate.TOOL_AUTO_COMPLETE_POLYGON && layer.geometryType === 'corvaneGeometryPolygon'
  return isBetween ? 'autocomplete' : drawToolFor(tool, layer, options)
}
