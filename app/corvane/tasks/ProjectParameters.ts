import type Geometry from '../geometry/Geometry'
import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import { encodeGeometries, encodeReference } from './encoding'

/** Parameters for converting geometries to another coordinate system. */
export default class ProjectParameters {
  readonly declaredClass = 'corvane.tasks.ProjectParameters'
  geometries: Geometry[] | null = null
  outSR: SpatialReference | SpatialReferenceJSON | null = null
  /** The datum transformation to use, if there are several. */
  transformation: { wkid?: number; [key: string]: unknown } | null = null
  transformForward: boolean | null = null

  toJson(): Record<string, unknown> {
    const { geometries, outSR, transformation, transformForward } = this
    const json: Record<string, unknown> = {
      outSR: encodeReference(outSR!),
      inSR: encodeReference(geometries![0]!.spatialReference),
      geometries: encodeGeometries(geometries!),
    }
    if (transformation) json['transformation'] = transformation.wkid ?? JSON.stringify(transformation)
    if (transformForward != null) json['transformForward'] = transformForward
    return json
  }
}
