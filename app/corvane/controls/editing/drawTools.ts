import type FeatureLayer from '../../layers/FeatureLayer'
import FeatureTemplate from '../../layers/FeatureTemplate'
import Draw, { type DrawType } from '../../toolbars/draw'

/** A type of the draw toolbar, or "autocomplete", which fits an area between its neighbors. */
export type CreateTool = DrawType | 'autocomplete'

export interface CreateOptions {
  /** The first one draws features whose template doesn't specify a tool. */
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

/** The draw type of a template's tool if it draws a predefined shape, such as a circle. */
export function getShapeTool(tool: string | null | undefined): DrawType | undefined {
  return shapeTools[tool ?? '']
}

/** How to draw a layer's features, depending on the tool of their template. */
export function getDrawTool(
  tool: string | null | undefined,
  { geometryType }: Pick<FeatureLayer, 'geometryType'>,
  { polylineDrawTools, polygonDrawTools }: CreateOptions,
): DrawType {
  // Templates of multipoint layers may specify the tool for single points.
  if (geometryType === 'corvaneGeometryMultipoint') return Draw.MULTI_POINT
  const isLine = geometryType === 'corvaneGeometryPolyline'
  const specified = getShapeTool(tool) ?? plainTools[tool ?? '']
  if (specified) return specified
  const freehand = isLine ? Draw.FREEHAND_POLYLINE : Draw.FREEHAND_POLYGON
  if (tool === FeatureTemplate.TOOL_FREEHAND) return freehand
  if (!isLine && geometryType !== 'corvaneGeometryPolygon') return Draw.POINT
  const [first] = isLine ? polylineDrawTools : polygonDrawTools
  if (first === freehand) return freehand
  return isLine ? Draw.POLYLINE : Draw.POLYGON
}

/** Like `getDrawTool`, but returns "autocomplete" for areas that are fitted between their neighbors. */
export function getCreateTool(
  tool: string | null | undefined,
  layer: Pick<FeatureLayer, 'geometryType'>,
  options: CreateOptions,
): CreateTool {
  const isAutoComplete =
    tool === FeatureTemplate.TOOL_AUTO_COMPLETE_POLYGON && layer.geometryType === 'corvaneGeometryPolygon'
  return isAutoComplete ? 'autocomplete' : getDrawTool(tool, layer, options)
}
