import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import type Extent from './Extent'

export type Position = number[]

export interface PointJSON {
  x: number | null
  y: number | null
  z?: number
  m?: number
  spatialReference?: SpatialReferenceJSON
}
export interface MultipointJSON {
  points: Position[]
  spatialReference?: SpatialReferenceJSON
}
export interface PolylineJSON {
  paths: Position[][]
  /** Whether positions include a height, and after that a measure. */
  hasZ?: boolean
  hasM?: boolean
  spatialReference?: SpatialReferenceJSON
}
export interface PolygonJSON {
  rings: Position[][]
  spatialReference?: SpatialReferenceJSON
}
export interface ExtentJSON {
  xmin: number
  ymin: number
  xmax: number
  ymax: number
  spatialReference?: SpatialReferenceJSON
}
export type GeometryJSON = PointJSON | MultipointJSON | PolylineJSON | PolygonJSON | ExtentJSON

export type GeometryKind = 'point' | 'multipoint' | 'polyline' | 'polygon' | 'extent'

/** Base class of points, lines, polygons, and extents. Coordinates are in `spatialReference`. */
export default abstract class Geometry {
  abstract readonly type: GeometryKind
  abstract readonly declaredClass: string
  spatialReference: SpatialReference

  constructor(spatialReference?: SpatialReference | SpatialReferenceJSON | number | null) {
    this.spatialReference = SpatialReference.from(spatialReference ?? 4326)
  }

  setSpatialReference(spatialReference: SpatialReference): this {
    this.spatialReference = spatialReference
    return this
  }

  /** The smallest extent around the geometry, or null if the geometry is empty. */
  abstract getExtent(): Extent | null

  abstract toJson(): GeometryJSON
}
