import type { DrawType } from '../../../toolbars/draw'
import type { CreateTool } from '../drawTools'
import type { MenuToolOptions } from './Edit'
import type { ToolDefinition } from './ToolBase'

type Definition = Omit<MenuToolOptions, 'settings'>

const [point, points, line, area] = ['Point', 'Multipoint', 'Polyline', 'Polygon'].map(
  (name) => `corvaneGeometry${name}`,
)

function draws(
  _drawType: DrawType,
  _geomType: string | undefined,
  _label: ToolDefinition['_label'],
  type = _drawType as CreateTool,
): Definition {
  const icon = `toolbarIcon ${type}Icon`
  return { id: `btnDraw-${type}`, _enabledIcon: icon, _disabledIcon: icon, _drawType, _geomType, _label }
}

function does(id: string, _label: ToolDefinition['_label'], name: string): Definition {
  const icon = `toolbarIcon ${name}Icon`
  return { id, _enabledIcon: icon, _disabledIcon: icon, _label, _enabled: false }
}

/** The tools that draw new features, by type. */
export const createTools: Partial<Record<CreateTool, Definition>> = {
  point: draws('point', point, 'NLS_pointLbl'),
  multipoint: draws('multipoint', points, 'NLS_pointLbl'),
  polyline: draws('polyline', line, 'NLS_polylineLbl'),
  freehandpolyline: draws('freehandpolyline', line, 'NLS_freehandPolylineLbl'),
  polygon: draws('polygon', area, 'NLS_polygonLbl'),
  freehandpolygon: draws('freehandpolygon', area, 'NLS_freehandPolygonLbl'),
  autocomplete: draws('polygon', area, 'NLS_autoCompleteLbl', 'autocomplete'),
  arrow: draws('arrow', area, 'NLS_arrowLbl'),
  leftarrow: draws('leftarrow', area, 'NLS_arrowLeftLbl'),
  rightarrow: draws('rightarrow', area, 'NLS_arrowRightLbl'),
  uparrow: draws('uparrow', area, 'NLS_arrowUpLbl'),
  downarrow: draws('downarrow', area, 'NLS_arrowDownLbl'),
  triangle: draws('triangle', area, 'NLS_triangleLbl'),
  circle: draws('circle', area, 'NLS_circleLbl'),
  ellipse: draws('ellipse', area, 'NLS_ellipseLbl'),
  rectangle: draws('rectangle', area, 'NLS_rectangleLbl'),
}

/** The drawing tools, and the buttons of the toolbar. */
export default {
  ...createTools,
  attributes: does('btnAttributes', 'NLS_attributesLbl', 'attributes'),
  del: does('btnFeatureDelete', 'NLS_deleteLbl', 'delete'),
  undo: does('btnUndo', 'NLS_undoLbl', 'undo'),
  redo: does('btnRedo', 'NLS_redoLbl', 'redo'),
}
