import type Geometry from '../geometry/Geometry'
import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import { asPolygon, encodeGeometries, encodeReference } from './encoding'

/** Parameters for buffers around geometries. */
export default class BufferParameters {
  readonly declaredClass = 'corvane.tasks.BufferParameters'
  geometries: Geometry[] | null = null
  outSpatialReference: SpatialReference | SpatialReferenceJSON | null = null
  bufferSpatialReference: SpatialReference | SpatialReferenceJSON | null = null
  distances: number[] | null = null
  unit: number | null = null
  unionResults = false
  geodesic = false

  toJson(): Record<string, unknown> {
    const { geometries, outSpatialReference, bufferSpatialReference, distances } = this
    const json: Record<string, unknown> = {
      unit: this.unit,
      unionResults: this.unionResults,
      geodesic: this.geodesic,
    }
    if (geometries?.length) {
      json['geometries'] = encodeGeometries(geometries.map(asPolygon))
      json['inSR'] = encodeReference(geometries[0]!.spatialReference)
    }
    if (distances) json['distances'] = distances.join(',')
    if (outSpatialReference) json['outSR'] = encodeReference(outSpatialReference)
    if (bufferSpatialReference) json['bufferSR'] = encodeReference(bufferSpatialReference)
    return json
  }
}
