import type Geometry from '../../geometry/Geometry'
import Multipoint from '../../geometry/Multipoint'
import Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'
import Graphic from '../../graphic'
import type { KMLPlacemark } from './document'
import { contentOf } from './popup'
import type { KMLShape } from './shapes'
import symbolOf from './symbolOf'

export interface KMLFeature {
  type: KMLShape['type']
  graphic: Graphic
  placemark: KMLPlacemark
}

/** Attributes that only serve the map's time extent. */
export const timeFields = { startTimeField: 'TimeSpan_begin', endTimeField: 'TimeSpan_end' }
/** Features without a start have always existed. */
const earliest = -8.64e15

/**
 * A placemark's features, one for each type of shape. `isTimed` is true if any placemark of the document has a time.
 */
export default function featuresOf(placemark: KMLPlacemark, isTimed: boolean): KMLFeature[] {
  const { id, name, data, visible, time } = placemark
  const [begin, end] = time ?? [null, null]
  const span = { [timeFields.startTimeField]: begin ?? earliest, [timeFields.endTimeField]: end }
  return placemark.shapes.map((shape) => {
    const attributes = { ...data, ...(isTimed && span), id, name, description: contentOf(placemark) }
    const graphic = new Graphic(geometryOf(shape), symbolOf(shape.type, placemark.style), attributes)
    graphic.visible = visible
    return { type: shape.type, graphic, placemark }
  })
}

function geometryOf(shape: KMLShape): Geometry {
  const spatialReference = { wkid: 4326 }
  if (shape.type === 'polyline') return new Polyline({ paths: shape.parts, spatialReference })
  if (shape.type === 'polygon') return new Polygon({ rings: shape.parts, spatialReference })
  const { points } = shape
  return points.length === 1
    ? new Point(points[0]!, spatialReference)
    : new Multipoint({ points, spatialReference })
}
