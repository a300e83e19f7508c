import type Extent from 'corvane/geometry/Extent'
import type { FieldJSON } from 'corvane/tasks/FeatureSet'

/** A tool's result: a portal item, or the features themselves. */
export interface JobResult {
  paramName?: string
  value: ItemResult | CollectionResult
}

export interface ItemResult {
  itemId: string
  /** The URL to download the result from, if it is a file. */
  url?: string
  layerInfo?: { popupInfo?: object }
}

export interface CollectionResult {
  layerDefinition: { fields: FieldJSON[]; objectIdField?: string }
  featureSet: object
}

/** The name that the user gave to a result that is saved in the portal. */
export interface OutputName {
  serviceProperties?: { name?: string }
  itemProperties?: { itemId?: string }
}

interface LayerRecord {
  id: number
  name: string
}

/** The description of an item result's service. */
export interface ServiceRecord {
  layers?: LayerRecord[]
  tables?: LayerRecord[]
  initialExtent?: ConstructorParameters<typeof Extent>[0]
}
