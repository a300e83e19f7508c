import Color from 'corvane/Color'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'

/** The symbols for incidents and the areas around them, in a color. */
export default function createSymbols(color: string) {
  const [red, green, blue] = new Color(color).toRgb()
  const dark = [red, green, blue].map((value) => Math.round(value * 0.8))
  const outline = new SimpleLineSymbol('solid', [255, 255, 255, 0.25], 1)
  const polyline = new SimpleLineSymbol('solid', [...dark, 0.7], 3)
  return {
    point: new SimpleMarkerSymbol('circle', 20, outline, [...dark, 0.7]),
    polyline,
    polygon: new SimpleFillSymbol('solid', polyline, [...dark, 0.3]),
    buffer: new SimpleFillSymbol('solid', outline, [red, green, blue, 0.2]),
  }
}
