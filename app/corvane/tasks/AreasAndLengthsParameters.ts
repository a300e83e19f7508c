import type Polygon from '../geometry/Polygon'
import { encodeReference } from './encoding'

/** Parameters for measuring the areas and perimeters of polygons. */
export default class AreasAndLengthsParameters {
  readonly declaredClass = 'corvane.tasks.AreasAndLengthsParameters'
  polygons: Polygon[] | null = null
  lengthUnit: number | null = null
  areaUnit: number | string | null = null
  calculationType: string | null = null

  toJson(): Record<string, unknown> {
    const { polygons, lengthUnit, areaUnit, calculationType } = this
    const json: Record<string, unknown> = {
      polygons: JSON.stringify(polygons!.map((polygon) => polygon.toJson())),
      sr: encodeReference(polygons![0]!.spatialReference),
    }
    if (lengthUnit) json['lengthUnit'] = lengthUnit
    if (areaUnit) json['areaUnit'] = typeof areaUnit === 'string' ? JSON.stringify({ areaUnit }) : areaUnit
    if (calculationType) json['calculationType'] = calculationType
    return json
  }
}
