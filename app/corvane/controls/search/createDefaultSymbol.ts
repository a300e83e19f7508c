import type { GeometryKind } from '../../geometry/Geometry'
import { getSchemes } from '../../styles/basic'
import type MapSymbol from '../../symbols/MapSymbol'
import SimpleFillSymbol from '../../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'

/**
 * The marker for a result, in colors that stand out on the basemap. Null if the basemap or geometry type is unknown.
 */
export default function createDefaultSymbol(
  kind: GeometryKind | undefined,
  basemap = 'topo',
): MapSymbol | null {
  const geometryType = kind === 'polyline' ? 'line' : (kind ?? '')
  const scheme = getSchemes({ theme: 'default', basemap, geometryType })?.primaryScheme
  if (!scheme) return null
  const { color, opacity, outline, size, width } = scheme
  color.a = opacity
  if (kind === 'polyline') return new SimpleLineSymbol('solid', color, width)
  const outlineSymbol = new SimpleLineSymbol('solid', outline!.color, outline!.width)
  return kind === 'point'
    ? new SimpleMarkerSymbol('circle', size, outlineSymbol, color)
    : new SimpleFillSymbol('solid', outlineSymbol, color)
}
