import type jsapi from '../../nls/jsapi'

/** How each type is drawn: by one click, by clicks and a double click, by a drag, or by a click or a drag. */
export const drawModes = {
  point: 'click',
  multipoint: 'clicks',
  polyline: 'clicks',
  polygon: 'clicks',
  line: 'drag',
  extent: 'drag',
  freehandpolyline: 'drag',
  freehandpolygon: 'drag',
  arrow: 'shape',
  leftarrow: 'shape',
  rightarrow: 'shape',
  uparrow: 'shape',
  downarrow: 'shape',
  triangle: 'shape',
  circle: 'shape',
  ellipse: 'shape',
  rectangle: 'shape',
} as const

export type DrawType = keyof typeof drawModes
export type ShapeType = { [T in DrawType]: (typeof drawModes)[T] extends 'shape' ? T : never }[DrawType]

export function isShape(type: DrawType): type is ShapeType {
  return drawModes[type] === 'shape'
}

export function isFreehand(type: DrawType): boolean {
  return type === 'freehandpolyline' || type === 'freehandpolygon'
}

/** The key of the text that says what to do next, after `count` vertices. */
export function nextStep(type: DrawType, count: number): keyof typeof jsapi.toolbars.draw {
  if (type === 'multipoint') return count ? 'finish' : 'addMultipoint'
  const mode = drawModes[type]
  if (mode === 'clicks') return (['start', 'resume'] as const)[count] ?? 'complete'
  return ({ click: 'addPoint', shape: 'addShape', drag: 'freehand' } as const)[mode]
}
