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

/** The narrowest extent around all graphics, perhaps on over the date line; null when none has a place. */
function graphicsExtent(graphics: Pick<Graphic, 'geometry'>[]): Extent | null {
  return commonExtent(graphics.map(({ geometry }) => geometry))
}

/** The JSON forms of graphics as features, with the geometries of a second list in the place of their own. */
function _encodeGraphics(graphics: Graphic[], normalized?: (Geometry | null)[] | null): FeatureJSON[] {
  return graphics.map(({ geometry, attributes }, index) => {
    const place = normalized?.[index] ?? geometry
    return place ? { geometry: place.toJson(), attributes } : { attributes }
  })
}

const graphicsUtils = { graphicsExtent, _encodeGraphics }

export default graphicsUtils
export { _encodeGraphics, graphicsExtent }
