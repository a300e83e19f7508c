import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import Extent from './Extent'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import Multipoint from './Multipoint'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'

export type Mapping = (position: [x: number, y: number]) => [x: number, y: number]

/** Copies a geometry to another system. `mapping` converts each position. Heights and measures stay the same. */
export default function transform<T extends Geometry>(
  geometry: T,
  mapping: Mapping,
  reference: SpatialReference | SpatialReferenceJSON = geometry.spatialReference,
): T {
  const spatialReference = SpatialReference.from(reference)
  const convert = ([x, y, ...rest]: Position): Position => [...mapping([x!, y!]), ...rest]
  const copy = (): Geometry => {
    if (geometry instanceof Point) {
      const [x, y] = mapping([geometry.x, geometry.y])
      return new Point({ x, y, z: geometry.z, m: geometry.m })
    }
    if (geometry instanceof Extent) {
      const { xmin, ymin, xmax, ymax } = geometry
      return new Extent(...mapping([xmin, ymin]), ...mapping([xmax, ymax]))
    }
    if (geometry instanceof Multipoint) return new Multipoint({ points: geometry.points.map(convert) })
    if (geometry instanceof Polyline) {
      const { paths, hasZ, hasM } = geometry
      return new Polyline({ hasZ, hasM, paths: paths.map((path) => path.map(convert)) })
    }
    if (geometry instanceof Polygon)
      return new Polygon({ rings: geometry.rings.map((ring) => ring.map(convert)) })
    throw new Error(`Unknown geometry type "${geometry.type}".`)
  }
  return copy().setSpatialReference(spatialReference) as T
}
