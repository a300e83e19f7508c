import type { VectorShape } from './preview'

/** The shapes that drawing tools create, for swatches of feature templates. */
const toolShapes: Record<string, VectorShape> = {
  corvaneFeatureEditToolArrow: {
    type: 'path',
    path: 'M 10,1 L 3,8 L 3,5 L -15,5 L -15,-2 L 3,-2 L 3,-5 L 10,1 E',
  },
  corvaneFeatureEditToolTriangle: { type: 'path', path: 'M -10,14 L 2,-10 L 14,14 L -10,14 E' },
  corvaneFeatureEditToolRectangle: {
    type: 'path',
    path: 'M -10,-10 L 10,-10 L 10,10 L -10,10 L -10,-10 E',
  },
  corvaneFeatureEditToolCircle: { type: 'circle', cx: 0, cy: 0, r: 10 },
  corvaneFeatureEditToolEllipse: { type: 'ellipse', cx: 0, cy: 0, rx: 10, ry: 5 },
}
export default toolShapes
