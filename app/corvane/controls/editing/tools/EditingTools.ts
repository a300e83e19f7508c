import type { DrawType } from '../../../toolbars/draw'
import type { CreateTool } from '../drawTools'
import type { MenuToolOptions } from './Edit'
import type { ToolDefinition } from './ToolBase'

type Definition = Omit<MenuToolOptions, 'settings'>

const [point, points, line, area] = ['Point', 'Multipoint', 'Polyline', 'Polygon'].map(
  (name) => `corvaneGeometry${name}`,
)

function defineDrawTool(
  _drawType: DrawType,
  _geomType: string | undefined,
  _label: ToolDefinition['_label'],
  type = _drawType as CreateTool,
): Definition {
  const icon = `toolbarIcon ${type}Icon`
  return { id: `btnDraw-${type}`, _enabledIcon: icon, _disabledIcon: icon, _drawType, _geomType, _label }
}

function defineButton(id: string, _label: ToolDefinition['_label'], name: string): Definition {
  const icon = `toolbarIcon ${name}Icon`
  return { id, _enabledIcon: icon, _disabledIcon: icon, _label, _enabled: false }
}

/** The tools that draw new features, by type. */
export const drawingTools: Partial<Record<CreateTool, Definition>> = {
  point: defineDrawTool('point', point, 'NLS_pointLbl'),
  multipoint: defineDrawTool('multipoint', points, 'NLS_pointLbl'),
  polyline: defineDrawTool('polyline', line, 'NLS_polylineLbl'),
  freehandpolyline: defineDrawTool('freehandpolyline', line, 'NLS_freehandPolylineLbl'),
  polygon: defineDrawTool('polygon', area, 'NLS_polygonLbl'),
  freehandpolygon: defineDrawTool('freehandpolygon', area, 'NLS_freehandPolygonLbl'),
  autocomplete: defineDrawTool('polygon', area, 'NLS_autoCompleteLbl', 'autocomplete'),
  arrow: defineDrawTool('arrow', area, 'NLS_arrowLbl'),
  leftarrow: defineDrawTool('leftarrow', area, 'NLS_arrowLeftLbl'),
  rightarrow: defineDrawTool('rightarrow', area, 'NLS_arrowRightLbl'),
  uparrow: defineDrawTool('uparrow', area, 'NLS_arrowUpLbl'),
  downarrow: defineDrawTool('downarrow', area, 'NLS_arrowDownLbl'),
  triangle: defineDrawTool('triangle', area, 'NLS_triangleLbl'),
  circle: defineDrawTool('circle', area, 'NLS_circleLbl'),
  ellipse: defineDrawTool('ellipse', area, 'NLS_ellipseLbl'),
  rectangle: defineDrawTool('rectangle', area, 'NLS_rectangleLbl'),
}

/** The drawing tools, and the buttons of the toolbar. */
export default {
  ...drawingTools,
  attributes: defineButton('btnAttributes', 'NLS_attributesLbl', 'attributes'),
  del: defineButton('btnFeatureDelete', 'NLS_deleteLbl', 'delete'),
  undo: defineButton('btnUndo', 'NLS_undoLbl', 'undo'),
  redo: defineButton('btnRedo', 'NLS_redoLbl', 'redo'),
}
