import type Extent from 'corvane/geometry/Extent'

/** What a tool found: an item of the portal, or the features themselves. */
export interface JobResult {
  paramName?: string
  value: ItemResult | CollectionResult
}

export interface ItemResult {
  itemId: string
  /** Of a file. */
  url?: string
  layerInfo?: { popupInfo?: object }
}

export interface CollectionResult {
  layerDefinition: { fields: { name: string; alias?: string }[]; objectIdField?: string }
  featureSet: object
}

/** What the user called a result that is kept. */
export interface OutputName {
  serviceProperties?: { name?: string }
  itemProperties?: { itemId?: string }
}

interface LayerRecord {
  id: number
  name: string
}

/** The service of an item result. */
export interface ServiceRecord {
  layers?: LayerRecord[]
  tables?: LayerRecord[]
  initialExtent?: ConstructorParameters<typeof Extent>[0]
}
