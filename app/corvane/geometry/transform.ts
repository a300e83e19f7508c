import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import Extent from './Extent'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import Multipoint from './Multipoint'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'

export type Mapping = (position: [x: number, y: number]) => [x: number, y: number]

/** Copies a geometry to another system, and converts each position with `map`. Heights and measures stay the same. */
export default function transform<T extends Geometry>(
  geometry: T,
  map: Mapping,
  reference: SpatialReference | SpatialReferenceJSON = geometry.spatialReference,
): T {
  const spatialReference = SpatialReference.from(reference)
  const moved = ([x, y, ...rest]: Position): Position => [...map([x!, y!]), ...rest]
  const copy = (): Geometry => {
    if (geometry instanceof Point) {
      const [x, y] = map([geometry.x, geometry.y])
      return new Point({ x, y, z: geometry.z, m: geometry.m })
    }
    if (geometry instanceof Extent) {
      const { xmin, ymin, xmax, ymax } = geometry
      return new Extent(...map([xmin, ymin]), ...map([xmax, ymax]))
    }
    if (geometry instanceof Multipoint) return new Multipoint({ points: geometry.points.map(moved) })
    if (geometry instanceof Polyline) {
      const { paths, hasZ, hasM } = geometry
      return new Polyline({ hasZ, hasM, paths: paths.map((path) => path.map(moved)) })
    }
    if (geometry instanceof Polygon)
      return new Polygon({ rings: geometry.rings.map((ring) => ring.map(moved)) })
    throw new Error(`Unknown geometry type "${geometry.type}".`)
  }
  return copy().setSpatialReference(spatialReference) as T
}
