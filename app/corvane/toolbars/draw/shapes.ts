/** Pixels from the location of a shape. Y points down. */
export type Offset = [x: number, y: number]

/** Shapes with corners. `Polygon` creates the round ones. */
export type CorneredShape =
  'arrow' | 'leftarrow' | 'rightarrow' | 'uparrow' | 'downarrow' | 'triangle' | 'rectangle'

/** The sizes in pixels of shapes that are placed by a click. */
export const defaultRadius = 48
const [headLength, arrowLength, halfHeadWidth] = [24, 96, 24]

/** The closed outline of a shape that is placed by a click. */
export function placedShape(type: CorneredShape): Offset[] {
  switch (type) {
    case 'arrow':
    case 'rightarrow':
      return arrow(0, -headLength, -arrowLength, halfHeadWidth)
    case 'leftarrow':
      return arrow(0, headLength, arrowLength, halfHeadWidth)
    case 'uparrow':
      return swapAxes(arrow(0, headLength, arrowLength, -halfHeadWidth))
    case 'downarrow':
      return swapAxes(arrow(0, -headLength, -arrowLength, -halfHeadWidth))
    case 'triangle':
      return triangle(defaultRadius)
    case 'rectangle':
      return rectangle([-defaultRadius, -defaultRadius], [defaultRadius, defaultRadius])
  }
}

/** The closed outline of a shape that is drawn by a drag. */
export function draggedShape(type: CorneredShape, dx: number, dy: number): Offset[] {
  switch (type) {
    case 'arrow':
      return stretchAlong(arrow(1, 0.75, 0, halfHeadWidth), dx, dy)
    case 'leftarrow':
      return arrowAlongAxis(dx, dx <= 0, dy)
    case 'rightarrow':
      return arrowAlongAxis(dx, dx >= 0, dy)
    case 'uparrow':
      return swapAxes(arrowAlongAxis(dy, dy <= 0, -dx))
    case 'downarrow':
      return swapAxes(arrowAlongAxis(dy, dy >= 0, -dx))
    case 'triangle':
      return triangle(Math.hypot(dx, dy))
    case 'rectangle':
      return rectangle([0, 0], [dx, dy])
  }
}

/** An arrow along the x-axis. `width` is half the width of its head, and the whole width of its shaft. */
function arrow(tip: number, neck: number, tail: number, width: number): Offset[] {
  return [
    [tip, 0],
    [neck, width],
    [neck, width / 2],
    [tail, width / 2],
    [tail, -width / 2],
    [neck, -width / 2],
    [neck, -width],
    [tip, 0],
  ]
}

/** An arrow between the start of a drag and the pointer, with its tip at one of them. */
function arrowAlongAxis(length: number, isTipAtPointer: boolean, width: number): Offset[] {
  return isTipAtPointer ? arrow(length, 0.75 * length, 0, width) : arrow(0, 0.25 * length, length, width)
}

function swapAxes(outline: Offset[]): Offset[] {
  return outline.map(([along, across]) => [across, along])
}

/** Stretches an outline of length 1 along a drag. Its width doesn't change. */
function stretchAlong(outline: Offset[], dx: number, dy: number): Offset[] {
  // A drag that is back at its start has no direction.
  const length = Math.hypot(dx, dy) || 1
  const normal = [-dy / length, dx / length] as const
  return outline.map(([along, across]) => [along * dx + across * normal[0], along * dy + across * normal[1]])
}

/** An equilateral triangle that points up, in a circle around the location. */
function triangle(radius: number): Offset[] {
  const [side, down] = [(radius * Math.sqrt(3)) / 2, radius / 2]
  return [
    [0, -radius],
    [side, down],
    [-side, down],
    [0, -radius],
  ]
}

function rectangle([x0, y0]: Offset, [x1, y1]: Offset): Offset[] {
  return [
    [x0, y0],
    [x1, y0],
    [x1, y1],
    [x0, y1],
    [x0, y0],
  ]
}
