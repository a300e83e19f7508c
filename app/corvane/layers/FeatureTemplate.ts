import Graphic, { type GraphicJSON } from '../graphic'

export interface FeatureTemplateJSON {
  name?: string
  description?: string
  prototype?: GraphicJSON | null
  drawingTool?: string
}

/** A model for new features: the values they begin with, and the tool that draws them. */
export default class FeatureTemplate {
  static readonly TOOL_NONE = 'corvaneFeatureEditToolNone'
  static readonly TOOL_POINT = 'corvaneFeatureEditToolPoint'
  static readonly TOOL_LINE = 'corvaneFeatureEditToolLine'
  static readonly TOOL_POLYGON = 'corvaneFeatureEditToolPolygon'
  static readonly TOOL_AUTO_COMPLETE_POLYGON = 'corvaneFeatureEditToolAutoCompletePolygon'
  static readonly TOOL_CIRCLE = 'corvaneFeatureEditToolCircle'
  static readonly TOOL_ELLIPSE = 'corvaneFeatureEditToolEllipse'
  static readonly TOOL_RECTANGLE = 'corvaneFeatureEditToolRectangle'
  static readonly TOOL_FREEHAND = 'corvaneFeatureEditToolFreehand'
  static readonly TOOL_ARROW = 'corvaneFeatureEditToolArrow'
  static readonly TOOL_LEFT_ARROW = 'corvaneFeatureEditToolLeftArrow'
  static readonly TOOL_RIGHT_ARROW = 'corvaneFeatureEditToolRightArrow'
  static readonly TOOL_UP_ARROW = 'corvaneFeatureEditToolUpArrow'
  static readonly TOOL_DOWN_ARROW = 'corvaneFeatureEditToolDownArrow'
  static readonly TOOL_TRIANGLE = 'corvaneFeatureEditToolTriangle'

  readonly declaredClass = 'corvane.layers.FeatureTemplate'
  name: string
  description: string
  prototype: Graphic | null
  drawingTool: string

  constructor(json: FeatureTemplateJSON = {}) {
    this.name = json.name ?? ''
    this.description = json.description ?? ''
    this.prototype = json.prototype ? new Graphic(json.prototype) : null
    this.drawingTool = json.drawingTool ?? FeatureTemplate.TOOL_NONE
  }

  toJson(): FeatureTemplateJSON {
    const { name, description, prototype, drawingTool } = this
    return { name, description, drawingTool, prototype: prototype?.toJson() ?? null }
  }
}
