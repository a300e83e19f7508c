import type Polyline from '../geometry/Polyline'
import { encodeReference } from './encoding'

/** Parameters for measuring the lengths of lines. */
export default class LengthsParameters {
  readonly declaredClass = 'corvane.tasks.LengthsParameters'
  polylines: Polyline[] | null = null
  lengthUnit: number | null = null
  geodesic: boolean | null = null
  calculationType: string | null = null

  toJson(): Record<string, unknown> {
    const { polylines, lengthUnit, geodesic, calculationType } = this
    const json: Record<string, unknown> = {
      polylines: JSON.stringify(polylines!.map((line) => line.toJson())),
      sr: encodeReference(polylines![0]!.spatialReference),
    }
    if (lengthUnit) json['lengthUnit'] = lengthUnit
    if (geodesic) json['geodesic'] = true
    if (calculationType) json['calculationType'] = calculationType
    return json
  }
}
