import type FeatureLayer from '../../layers/FeatureLayer'

export type Shape = 'point' | 'line' | 'area'

const shapes: Record<string, Shape> = {
  corvaneGeometryPoint: 'point',
  corvaneGeometryMultipoint: 'point',
  corvaneGeometryPolyline: 'line',
  corvaneGeometryPolygon: 'area',
}

/** What a layer's records are on the map. */
export default function shapeOf(layer?: FeatureLayer): Shape | undefined {
  return shapes[layer?.geometryType ?? '']
}
