import jsapi from '../nls/jsapi'

const { NLS_points, NLS_lines, NLS_polygons } = jsapi.widgets.legend
const typeNames: Record<string, string> = {
  corvaneGeometryPoint: NLS_points,
  corvaneGeometryPolyline: NLS_lines,
  corvaneGeometryPolygon: NLS_polygons,
}

/** The name of the layer for one geometry type in a document or feed, such as "Parks - Points". */
export default function getFeatureLayerName(
  title: string | undefined,
  geometryType: string | null = '',
): string {
  return [title, typeNames[geometryType ?? '']].filter(Boolean).join(' - ')
}
