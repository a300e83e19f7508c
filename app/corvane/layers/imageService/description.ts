import Extent from '../../geometry/Extent'
import type { ExtentJSON } from '../../geometry/Geometry'
import SpatialReference, { type SpatialReferenceJSON } from '../../SpatialReference'
import Field, { type FieldJSON } from '../Field'
import type ImageServiceLayerMixin from '../ImageServiceLayerMixin'
import MosaicRule from '../MosaicRule'
import TimeInfo, { type TimeInfoJSON } from '../TimeInfo'

/** The description that an image service returns. */
export interface ImageServiceJSON {
  currentVersion?: number
  name?: string
  description?: string
  serviceDescription?: string
  copyrightText?: string
  capabilities?: string
  mensurationCapabilities?: string
  serviceDataType?: string
  pixelType?: string
  pixelSizeX?: number | string
  pixelSizeY?: number | string
  bandCount?: number
  minValues?: number[]
  maxValues?: number[]
  meanValues?: number[]
  stdvValues?: number[]
  extent: ExtentJSON
  spatialReference?: SpatialReferenceJSON
  timeInfo?: TimeInfoJSON | null
  fields?: FieldJSON[] | null
  objectIdField?: string | null
  hasRasterAttributeTable?: boolean
  hasMultidimensions?: boolean
  rasterFunctionInfos?: { name: string; description?: string }[] | null
  defaultMosaicMethod?: string | null
  mosaicOperator?: string | null
  sortField?: string | null
  sortValue?: unknown
  minScale?: number
  maxScale?: number
  maxImageWidth?: number
  maxImageHeight?: number
}

export interface Band {
  min?: number
  max?: number
  mean?: number
  stddev?: number
}

export interface AttributeTable {
  features: { attributes: Record<string, unknown> }[]
  fields: FieldJSON[]
}

interface Dimension {
  name: string
  hasRanges?: boolean
  extent?: number[]
  values?: (number | [number, number])[]
}

export interface MultidimensionalInfo {
  variables: { name: string; dimensions: Dimension[] }[]
}

export function applyDescription(layer: ImageServiceLayerMixin, json: ImageServiceJSON): void {
  const { fields, objectIdField, timeInfo, bandCount = 1 } = json
  // Copy all other properties as they are.
  for (const [name, value] of Object.entries(json))
    if (!(name in layer)) Object.assign(layer, { [name]: value })
  layer.version = json.currentVersion ?? (fields || objectIdField || timeInfo ? 10 : 9.3)
  layer.name ||= json.name
  layer.description = json.description || json.serviceDescription || ''
  layer.copyright ||= json.copyrightText ?? ''
  layer.capabilities = json.capabilities ?? ''
  layer.mensurationCapabilities = json.mensurationCapabilities ?? ''
  layer.serviceDataType = json.serviceDataType ?? ''
  layer.pixelType = json.pixelType ?? ''
  layer.pixelSizeX = Number(json.pixelSizeX ?? 0)
  layer.pixelSizeY = Number(json.pixelSizeY ?? 0)
  layer.bandCount = bandCount
  layer.bands = Array.from({ length: bandCount }, (_, index) => ({
    min: json.minValues?.[index],
    max: json.maxValues?.[index],
    mean: json.meanValues?.[index],
    stddev: json.stdvValues?.[index],
  }))
  layer.initialExtent = layer.fullExtent = layer.extent = new Extent(json.extent)
  const reference = json.extent.spatialReference ?? json.spatialReference ?? 4326
  layer.spatialReference = SpatialReference.from(reference)
  layer.timeInfo = timeInfo?.timeExtent ? new TimeInfo(timeInfo) : null
  layer.fields = (fields ?? []).map((field) => new Field(field))
  layer.objectIdField = objectIdField ?? null
  layer.hasRasterAttributeTable = json.hasRasterAttributeTable ?? false
  layer.hasMultidimensions = json.hasMultidimensions ?? false
  layer.rasterFunctionInfos = json.rasterFunctionInfos ?? []
  layer.maxImageWidth = json.maxImageWidth || layer.maxImageWidth
  layer.maxImageHeight = json.maxImageHeight || layer.maxImageHeight
  layer.defaultMosaicRule = new MosaicRule({
    method: json.defaultMosaicMethod || MosaicRule.METHOD_NONE,
    operation: json.mosaicOperator ?? null,
    sortField: json.sortField ?? null,
    sortValue: json.sortValue ?? null,
    ascending: true,
  })
  layer._thematicLookup =
    layer.version > 10 &&
    layer.serviceDataType === 'corvaneImageServiceDataTypeThematic' &&
    !layer.hasRasterAttributeTable
}
