import Polyline from 'corvane/geometry/Polyline'
import Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import frameAround from 'kesto/places/frameAround'

const cyan = [0, 255, 255]
const usualWidth = 5

/** Highlights a feature on the map without hiding its symbol. A line's highlight is as wide as the line. */
export default function highlightOf(feature: Graphic, { renderer }: FeatureLayer): Graphic {
  const { geometry, attributes } = feature
  const symbol = renderer?.getSymbol(feature)
  if (geometry instanceof Polyline) {
    const { width = usualWidth } = (symbol ?? {}) as { width?: number }
    const line = new Polyline(geometry.spatialReference).addPath(geometry.paths[0] ?? [])
    return new Graphic(line, new SimpleLineSymbol('solid', cyan, width), attributes)
  }
  const isArea = geometry?.type === 'polygon'
  const outline = new SimpleLineSymbol('solid', cyan, 3)
  return new Graphic(
    geometry,
    isArea ? new SimpleFillSymbol('none', outline, null) : frameAround(symbol),
    attributes,
  )
}
