import type { GeometryJSON } from '../geometry/Geometry'
import { featureGeometry } from '../geometry/jsonUtils'
import Graphic from '../graphic'

export interface IdentifyResultJSON {
  layerId: number
  layerName: string
  displayFieldName?: string
  value?: string
  geometryType?: string
  geometry?: GeometryJSON | null
  attributes?: Record<string, unknown> | null
}

/** A feature at the requested location. */
export default class IdentifyResult {
  readonly declaredClass = 'corvane.tasks.IdentifyResult'
  declare layerId: number
  declare layerName: string
  declare displayFieldName?: string
  /** The value of the display field. */
  declare value?: string
  declare geometryType?: string
  feature: Graphic

  constructor({ geometry, attributes, ...rest }: IdentifyResultJSON) {
    Object.assign(this, rest)
    this.feature = new Graphic(featureGeometry(geometry), null, attributes)
  }
}
