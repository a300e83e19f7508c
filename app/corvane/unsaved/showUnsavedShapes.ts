import type Handle from 'toolkit/Handle'
import type Geometry from '../geometry/Geometry'
import Graphic from '../graphic'
import type CorvaneMap from '../map'
import type MapSymbol from '../symbols/MapSymbol'
import SimpleFillSymbol from '../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'

/** Shows unsaved shapes on the map, dashed so that they don't look like saved ones. */
export default function showUnsavedShapes(map: CorvaneMap, shapes: Geometry[]): Handle {
  const graphics = shapes.map((shape) => map.graphics.add(new Graphic(shape, createSymbol(shape)), true))
  return { remove: () => map.graphics.removeAll(graphics) }
}

function createSymbol({ type }: Geometry): MapSymbol {
  const line = new SimpleLineSymbol('dash', [192, 57, 43], 2.5)
  if (type === 'polyline') return line
  if (type === 'polygon') return new SimpleFillSymbol('solid', line, [192, 57, 43, 0.12])
  return new SimpleMarkerSymbol('circle', 16, new SimpleLineSymbol('solid', [192, 57, 43], 2.5), [0, 0, 0, 0])
}
