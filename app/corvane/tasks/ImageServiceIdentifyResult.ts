import type Geometry from '../geometry/Geometry'
import type { GeometryJSON } from '../geometry/Geometry'
import { fromJson } from '../geometry/jsonUtils'
import FeatureSet, { type FeatureSetJSON } from './FeatureSet'

export interface ImageServiceIdentifyResultJSON {
  catalogItems?: FeatureSetJSON | null
  location?: GeometryJSON | null
  catalogItemVisibilities?: number[]
  name?: string
  objectId?: number
  value?: string
  processedValues?: string[]
  properties?: { Values?: string[]; [name: string]: unknown } | null
}

/** What an image service returns about a location. */
export default class ImageServiceIdentifyResult {
  readonly declaredClass = 'corvane.tasks.ImageServiceIdentifyResult'
  /** The images that cover the location. */
  catalogItems?: FeatureSet
  location?: Geometry
  catalogItemVisibilities?: number[]
  name?: string
  objectId?: number
  /** The values of the pixel's bands, separated by commas, or "NoData". */
  value?: string
  /** One for each raster function that was requested. */
  processedValues?: string[]
  /** `Values` has a text for each image, with the values of its bands separated by spaces. */
  properties?: ImageServiceIdentifyResultJSON['properties']

  constructor({ catalogItems, location, ...rest }: ImageServiceIdentifyResultJSON) {
    Object.assign(this, rest)
    if (catalogItems) this.catalogItems = new FeatureSet(catalogItems)
    if (location) this.location = fromJson(location)
  }
}
