import type { Shape } from '../../symbols/shapes'

/** Left, top, right and bottom. */
export type Box = [number, number, number, number]

export interface MarkerPath {
  path: Path2D
  box: Box
}

/** The path of a shape and its bounding box, without its outline. */
export function createMarkerPath(shape: Exclude<Shape, { type: 'image' | 'text' }>): MarkerPath {
  if (shape.type === 'path') {
    // Some paths end with an "E", which isn't valid in SVG.
    const text = shape.path.replace(/\s*E\s*$/, '')
    return { path: new Path2D(text), box: measurePath(text) }
  }
  const [rx, ry] = shape.type === 'circle' ? [shape.r, shape.r] : [shape.rx, shape.ry]
  const { cx, cy } = shape
  const path = new Path2D()
  path.ellipse(cx, cy, rx, ry, 0, 0, 2 * Math.PI)
  return { path, box: [cx - rx, cy - ry, cx + rx, cy + ry] }
}

const boxes = new Map<string, Box>()

/** Browsers only measure a path in an element that is on the page. */
function measurePath(text: string): Box {
  let box = boxes.get(text)
  if (!box) {
    const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
    svg.style.cssText = 'position: absolute; width: 0; height: 0; visibility: hidden'
    const path = document.createElementNS('http://www.w3.org/2000/svg', 'path')
    path.setAttribute('d', text)
    svg.append(path)
    document.body.append(svg)
    const { x, y, width, height } = path.getBBox()
    svg.remove()
    boxes.set(text, (box = [x, y, x + width, y + height]))
  }
  return box
}
