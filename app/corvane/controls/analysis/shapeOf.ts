import type FeatureLayer from '../../layers/FeatureLayer'

export type Shape = 'point' | 'line' | 'area'

const shapes: Record<string, Shape> = {
  corvaneGeometryPoint: 'point',
  corvaneGeometryMultipoint: 'point',
  corvaneGeometryPolyline: 'line',
  corvaneGeometryPolygon: 'area',
}

/** Whether a layer's features are points, lines, or areas. */
export default function shapeOf(layer?: FeatureLayer): Shape | undefined {
  return shapes[layer?.geometryType ?? '']
}
