import Color from 'corvane/Color'
import type Geometry from 'corvane/geometry/Geometry'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'

/** The symbol of the selected location: the configured one, or a dot that is visible on any basemap. */
export function locationSymbol(configured: SymbolJSON | null | undefined): MapSymbol | null {
  return configured
    ? fromJson(configured)
    : new SimpleMarkerSymbol('circle', 14, new SimpleLineSymbol('solid', '#ffffff', 2.5), '#d6336c')
}

/** The symbol of the feature whose records are charted. */
export function featureSymbol({ type }: Geometry, color: string): MapSymbol {
  const line = new SimpleLineSymbol('solid', color, 3)
  if (type === 'polyline') return line
  const fill = new Color(color)
  fill.a = 0.15
  return type === 'polygon'
    ? new SimpleFillSymbol('solid', line, fill)
    : new SimpleMarkerSymbol('circle', 20, line, fill)
}
