import type Geometry from '../geometry/Geometry'
import { getJsonType } from '../geometry/jsonUtils'
import type MosaicRule from '../layers/MosaicRule'

/** What to measure in the images of an image service. */
export default class ImageServiceMeasureParameters {
  static readonly OPERATION_POINT = 'corvaneMensurationPoint'
  static readonly OPERATION_DISTANCE_ANGLE = 'corvaneMensurationDistanceAndAngle'
  static readonly OPERATION_AREA_PERIMETER = 'corvaneMensurationAreaAndPerimeter'
  static readonly OPERATION_BASE_TOP = 'corvaneMensurationHeightFromBaseAndTop'
  static readonly OPERATION_BASE_TOP_SHADOW = 'corvaneMensurationHeightFromBaseAndTopShadow'
  static readonly OPERATION_TOP_TOP_SHADOW = 'corvaneMensurationHeightFromTopAndTopShadow'
  static readonly OPERATION_CENTROID = 'corvaneMensurationCentroid'
  static readonly OPERATION_POINT_3D = 'corvaneMensurationPoint3D'
  static readonly OPERATION_DISTANCE_ANGLE_3D = 'corvaneMensurationDistanceAndAngle3D'
  static readonly OPERATION_AREA_PERIMETER_3D = 'corvaneMensurationAreaAndPerimeter3D'
  static readonly OPERATION_CENTROID_3D = 'corvaneMensurationCentroid3D'

  readonly declaredClass = 'corvane.tasks.ImageServiceMeasureParameters'
  fromGeometry: Geometry | null = null
  toGeometry: Geometry | null = null
  operation: string | null = null
  pixelSize: { toJson(): object } | null = null
  mosaicRule: MosaicRule | null | false = false
  linearUnit: string | null = null
  angularUnit: string | null = null
  areaUnit: string | null = null

  /** The request's parameters. The given geometries replace the record's own. */
  toJson({
    fromGeometry = this.fromGeometry,
    toGeometry = this.toGeometry,
  }: {
    fromGeometry?: Geometry | null
    toGeometry?: Geometry | null
  } = {}): Record<string, unknown> {
    const { operation, pixelSize, mosaicRule, linearUnit, angularUnit, areaUnit } = this
    return {
      fromGeometry,
      toGeometry,
      measureOperation: operation,
      mosaicRule: mosaicRule ? JSON.stringify(mosaicRule.toJson()) : null,
      linearUnit,
      angularUnit,
      areaUnit,
      ...(fromGeometry && { geometryType: getJsonType(fromGeometry) }),
      ...(pixelSize && { pixelSize: JSON.stringify(pixelSize.toJson()) }),
    }
  }
}
