import jsapi from '../nls/jsapi'

const { NLS_points, NLS_lines, NLS_polygons } = jsapi.widgets.legend
const kinds: Record<string, string> = {
  corvaneGeometryPoint: NLS_points,
  corvaneGeometryPolyline: NLS_lines,
  corvaneGeometryPolygon: NLS_polygons,
}

/** What the shapes of one kind in a document or a feed are called, each of which is a layer. */
export default function nameOfPart(title: string | undefined, geometryType: string | null = ''): string {
  return [title, kinds[geometryType ?? '']].filter(Boolean).join(' - ')
}
