import shareRequest from 'toolkit/shareRequest'
import Extent from '../../geometry/Extent'
import type { ExtentJSON } from '../../geometry/Geometry'
import type { GeometryTypeName } from '../../geometry/jsonUtils'
import type { GraphicJSON } from '../../graphic'
import readDescription from '../../readDescription'
import type { RendererJSON } from '../../renderers/Renderer'
import SpatialReference, { type SpatialReferenceJSON } from '../../SpatialReference'
import { defaultIdField, getIdField } from '../../tasks/normalizeRecords'
import { withoutQuery } from '../../urlUtils'
import FeatureTemplate, { type FeatureTemplateJSON } from '../FeatureTemplate'
import FeatureType, { type FeatureTypeJSON } from '../FeatureType'
import Field, { type FieldJSON } from '../Field'
import type LabelClassJSON from '../labels/LabelClassJSON'
import TimeInfo, { type TimeInfoJSON } from '../TimeInfo'
import type DescribedLayer from './DescribedLayer'
import readRenderer from './readRenderer'

export interface EditFieldsInfo {
  creatorField?: string | null
  creationDateField?: string | null
  editorField?: string | null
  editDateField?: string | null
  /** The domain of the user names, as in "user@realm". */
  realm?: string
}

export interface Relationship {
  id: number
  name: string
  relatedTableId: number
  role?: string
  cardinality?: string
  keyField?: string
}

/** What users may do with features that others have created. */
export interface OwnershipRules {
  allowOthersToQuery?: boolean
  allowOthersToUpdate?: boolean
  allowOthersToDelete?: boolean
  allowAnonymousToUpdate?: boolean
  allowAnonymousToDelete?: boolean
}

/** A layer or a table, as its service or a feature collection describes it. */
export interface LayerDefinitionJSON {
  id?: number
  currentVersion?: number
  name?: string
  type?: string
  description?: string
  copyrightText?: string
  geometryType?: GeometryTypeName | null
  fields?: FieldJSON[]
  objectIdField?: string | null
  globalIdField?: string | null
  displayField?: string | null
  typeIdField?: string | null
  types?: FeatureTypeJSON[] | null
  templates?: FeatureTemplateJSON[] | null
  drawingInfo?: {
    renderer?: RendererJSON | null
    /** In percent. */
    transparency?: number
    labelingInfo?: LabelClassJSON[] | null
  } | null
  extent?: ExtentJSON | null
  spatialReference?: SpatialReferenceJSON | null
  minScale?: number
  maxScale?: number
  relationships?: Relationship[] | null
  hasAttachments?: boolean
  hasM?: boolean
  capabilities?: string
  maxRecordCount?: number
  timeInfo?: TimeInfoJSON | null
  editFieldsInfo?: EditFieldsInfo | null
  ownershipBasedAccessControlForFeatures?: OwnershipRules | null
  allowGeometryUpdates?: boolean
  supportsStatistics?: boolean
  supportsAdvancedQueries?: boolean
  supportsApplyEditsWithGlobalIds?: boolean
  supportsStamps?: boolean
  advancedQueryCapabilities?: Record<string, boolean | undefined> | null
  definitionExpression?: string | null
}

export interface FeatureCollectionJSON {
  layerDefinition: LayerDefinitionJSON
  featureSet?: {
    features?: GraphicJSON[]
    geometryType?: GeometryTypeName | null
    spatialReference?: SpatialReferenceJSON | null
  } | null
}

/** Descriptions that are loading. They are shared, because several layers of a map may show parts of the same data. */
const pendingReads = new Map<string, () => Promise<LayerDefinitionJSON>>()

export function readDefinition(url: string): Promise<LayerDefinitionJSON> {
  const load = pendingReads.get(url) ?? shareRequest(() => readDescription<LayerDefinitionJSON>(url))
  pendingReads.set(url, load)
  const promise = load()
  const finish = () => pendingReads.delete(url)
  promise.then(finish, finish)
  return promise
}

/** Copies a description to its layer, except for properties that the layer was created with. */
export function applyDefinition(layer: DescribedLayer, json: LayerDefinitionJSON): void {
  if (!json || typeof json !== 'object' || !(json.fields || json.geometryType || json.type))
    throw new Error(`There is no layer at ${withoutQuery(layer.url)}.`)
  if (json.type === 'Group Layer')
    throw new Error(`"${json.name}" is a group layer. Select one of its layers instead.`)
  const fields = json.fields ?? []
  layer.layerId = json.id ?? null
  layer.version = json.currentVersion ?? null
  layer.name ||= json.name
  layer.type = json.type || 'Feature Layer'
  layer.description = json.description ?? ''
  layer.copyright ||= json.copyrightText ?? ''
  layer.geometryType = json.geometryType || null
  layer.fields = fields.map((field) => new Field(field))
  layer.objectIdField = getIdField(json) ?? defaultIdField
  layer.globalIdField = json.globalIdField || findFieldName(fields, 'GlobalID') || ''
  layer.displayField = json.displayField ?? ''
  layer.typeIdField = json.typeIdField || null
  layer.types = (json.types ?? []).map((type) => new FeatureType(type))
  layer.templates = (json.templates ?? []).map((template) => new FeatureTemplate(template))
  layer.relationships = json.relationships ?? []
  layer.hasAttachments = json.hasAttachments ?? false
  layer.hasM = json.hasM ?? false
  layer.capabilities = json.capabilities ?? ''
  layer.maxRecordCount = json.maxRecordCount || 1000
  layer.timeInfo = json.timeInfo ? new TimeInfo(json.timeInfo) : null
  layer.editFieldsInfo = json.editFieldsInfo ?? null
  layer.ownershipBasedAccessControlForFeatures = json.ownershipBasedAccessControlForFeatures ?? null
  layer.allowGeometryUpdates = json.allowGeometryUpdates ?? true
  layer.supportsStatistics = json.supportsStatistics ?? false
  layer.supportsGlobalIds = !!(json.supportsApplyEditsWithGlobalIds && layer.globalIdField)
  layer.supportsStamps = json.supportsStamps ?? false
  layer.supportsAdvancedQueries = json.supportsAdvancedQueries ?? false
  layer.advancedQueryCapabilities = json.advancedQueryCapabilities ?? {}
  layer.renderer ??= readRenderer(json.drawingInfo?.renderer, layer.geometryType)
  layer.labelingInfo ??= json.drawingInfo?.labelingInfo ?? null
  const reference = json.extent?.spatialReference ?? json.spatialReference
  layer.spatialReference = reference ? new SpatialReference(reference) : null
  const hasExtent = json.extent && Number.isFinite(Number(json.extent.xmin ?? Number.NaN))
  layer.fullExtent = layer.initialExtent = hasExtent ? new Extent(json.extent!) : null
  if (!layer.minScale && !layer.maxScale) {
    layer.minScale = json.minScale ?? 0
    layer.maxScale = json.maxScale ?? 0
  }
}

function findFieldName(fields: FieldJSON[], type: string): string | undefined {
  return fields.find((field) => field.type === `corvaneFieldType${type}`)?.name
}
