import commonExtent from './geometry/commonExtent'
import type Extent from './geometry/Extent'
import type Geometry from './geometry/Geometry'
import type { GeometryJSON } from './geometry/Geometry'
import type Graphic from './graphic'
import type { Attributes } from './graphic'

export interface FeatureJSON {
  geometry?: GeometryJSON | null
  attributes: Attributes
}

/** The smallest extent around all graphics, possibly across the date line. Null if none has a geometry. */
function graphicsExtent(graphics: Pick<Graphic, 'geometry'>[]): Extent | null {
  return commonExtent(graphics.map(({ geometry }) => geometry))
}

/** Converts graphics to JSON features. Geometries in `normalized` replace those of the graphics. */
function _encodeGraphics(graphics: Graphic[], normalized?: (Geometry | null)[] | null): FeatureJSON[] {
  return graphics.map(({ geometry, attributes }, index) => {
    const shape = normalized?.[index] ?? geometry
    return shape ? { geometry: shape.toJson(), attributes } : { attributes }
  })
}

const graphicsUtils = { graphicsExtent, _encodeGraphics }

export default graphicsUtils
export { _encodeGraphics, graphicsExtent }
