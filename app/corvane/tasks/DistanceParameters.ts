import type Geometry from '../geometry/Geometry'
import { encodeGeometry } from './encoding'

/** Parameters for measuring the distance between two geometries. */
export default class DistanceParameters {
  readonly declaredClass = 'corvane.tasks.DistanceParameters'
  geometry1: Geometry | null = null
  geometry2: Geometry | null = null
  distanceUnit: number | null = null
  geodesic: boolean | null = null

  toJson(): Record<string, unknown> {
    const { geometry1, geometry2, distanceUnit, geodesic } = this
    const json: Record<string, unknown> = {}
    if (geometry1) json['geometry1'] = encodeGeometry(geometry1)
    if (geometry2) json['geometry2'] = encodeGeometry(geometry2)
    json['sr'] = JSON.stringify(geometry1!.spatialReference.toJson())
    if (distanceUnit) json['distanceUnit'] = distanceUnit
    if (geodesic) json['geodesic'] = true
    return json
  }
}
