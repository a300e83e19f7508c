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

/** What an image service says of a place. */
export default class ImageServiceIdentifyResult {
  readonly declaredClass = 'corvane.tasks.ImageServiceIdentifyResult'
  /** The pictures that show the place. */
  catalogItems?: FeatureSet
  location?: Geometry
  catalogItemVisibilities?: number[]
  name?: string
  objectId?: number
  /** The bands of the pixel, separated by commas, or "NoData". */
  value?: string
  /** One for each of the raster functions that were asked for. */
  processedValues?: string[]
  /** `Values` has one text for each of the pictures, its bands separated by blanks. */
  properties?: ImageServiceIdentifyResultJSON['properties']

  constructor({ catalogItems, location, ...rest }: ImageServiceIdentifyResultJSON) {
    Object.assign(this, rest)
    if (catalogItems) this.catalogItems = new FeatureSet(catalogItems)
    if (location) this.location = fromJson(location)
  }
}
