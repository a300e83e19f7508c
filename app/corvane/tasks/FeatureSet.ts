import convertValues from 'rules/records/convertValues'
import type Geometry from '../geometry/Geometry'
import type { GeometryJSON } from '../geometry/Geometry'
import { featureGeometry, type GeometryTypeName, getJsonType } from '../geometry/jsonUtils'
import Graphic from '../graphic'
import { _encodeGraphics } from '../graphicsUtils'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'

export interface FieldJSON {
  name: string
  type: string
  alias?: string
  length?: number
  [key: string]: unknown
}

interface FeatureJSON {
  geometry?: GeometryJSON | null
  attributes?: Record<string, unknown> | null
  /** Changes with each edit of the feature, if the service supports this. */
  stamp?: string
}

export interface FeatureSetJSON {
  displayFieldName?: string
  fieldAliases?: Record<string, string>
  objectIdFieldName?: string
  globalIdFieldName?: string
  geometryType?: GeometryTypeName | null
  spatialReference?: SpatialReferenceJSON | null
  fields?: FieldJSON[]
  /** Some services return null if there are none. */
  features?: FeatureJSON[] | null
  exceededTransferLimit?: boolean
}

/** A response that was checked, and always has a list of features, even if it is empty. */
export type FoundFeatures = FeatureSetJSON & { features: NonNullable<FeatureSetJSON['features']> }

/** Features with their fields, as services return and accept them. */
export default class FeatureSet {
  readonly declaredClass: string = 'corvane.tasks.FeatureSet'
  displayFieldName: string | null = null
  fieldAliases: Record<string, string> | null = null
  objectIdFieldName: string | null = null
  globalIdFieldName: string | null = null
  geometryType: GeometryTypeName | null = null
  spatialReference: SpatialReference | null = null
  fields: FieldJSON[] | null = null
  features: Graphic[] = []
  /** Whether there are more features than the service returns at a time. Undefined if it doesn't say. */
  exceededTransferLimit: boolean | undefined

  constructor(json?: FeatureSetJSON | null) {
    if (!json) return
    const { features, spatialReference, ...rest } = json
    const { displayFieldName, fieldAliases, objectIdFieldName, globalIdFieldName, geometryType, fields } =
      rest
    this.displayFieldName = displayFieldName ?? null
    this.fieldAliases = fieldAliases ?? null
    this.objectIdFieldName = objectIdFieldName ?? null
    this.globalIdFieldName = globalIdFieldName ?? null
    this.geometryType = geometryType ?? null
    this.fields = fields ?? null
    this.exceededTransferLimit = rest.exceededTransferLimit
    this.spatialReference = spatialReference ? new SpatialReference(spatialReference) : null
    this.features = convertValues(features ?? [], fields).map(
      ({ geometry, attributes }) =>
        new Graphic(featureGeometry(geometry, this.spatialReference), null, attributes),
    )
  }

  /** If geometries are given, they replace those of the features. */
  toJson(normalized?: (Geometry | null)[] | null): FeatureSetJSON {
    const features = _encodeGraphics(this.features, normalized)
    const first = this.features.find(({ geometry }) => geometry)?.geometry
    const json: FeatureSetJSON = {
      displayFieldName: this.displayFieldName ?? undefined,
      fieldAliases: this.fieldAliases ?? undefined,
      objectIdFieldName: this.objectIdFieldName ?? undefined,
      globalIdFieldName: this.globalIdFieldName ?? undefined,
      geometryType: this.geometryType ?? (first ? getJsonType(first) : undefined),
      spatialReference: (this.spatialReference ?? first?.spatialReference)?.toJson(),
      fields: this.fields ?? undefined,
      features,
      exceededTransferLimit: this.exceededTransferLimit || undefined,
    }
    return Object.fromEntries(Object.entries(json).filter(([, value]) => value !== undefined))
  }
}
