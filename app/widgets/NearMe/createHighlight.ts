import Polyline from 'corvane/geometry/Polyline'
import Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import createFrameSymbol from 'kesto/places/createFrameSymbol'

const cyan = [0, 255, 255]
const defaultWidth = 5

/** Highlights a feature on the map without hiding its symbol. A line's highlight is as wide as the line. */
export default function createHighlight(feature: Graphic, { renderer }: FeatureLayer): Graphic {
  const { geometry, attributes } = feature
  const symbol = renderer?.getSymbol(feature)
  if (geometry instanceof Polyline) {
    const { width = defaultWidth } = (symbol ?? {}) as { width?: number }
    const line = new Polyline(geometry.spatialReference).addPath(geometry.paths[0] ?? [])
    return new Graphic(line, new SimpleLineSymbol('solid', cyan, width), attributes)
  }
  const isArea = geometry?.type === 'polygon'
  const outline = new SimpleLineSymbol('solid', cyan, 3)
  return new Graphic(
    geometry,
    isArea ? new SimpleFillSymbol('none', outline, null) : createFrameSymbol(symbol),
    attributes,
  )
}
