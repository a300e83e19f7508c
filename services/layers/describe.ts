import type { EditRight, LayerEntry, Limits, ServiceEntry } from '../catalog/types'
import type { Field } from '../database/Table'
import type { SpatialReference } from '../geometry/references'
import tileInfo, { lastLevel } from '../maps/tileInfo'
import type { Kind } from './layerOperation'
import maxRecordsOf from './maxRecordsOf'

export const currentVersion = 10.51

/** The times of the first and the last record, in milliseconds. */
export type TimeExtent = [first: number, last: number]

export interface Extent {
  xmin: number
  ymin: number
  xmax: number
  ymax: number
  spatialReference: SpatialReference['json']
}

const timeReference = { timeZone: 'UTC', respectsDaylightSaving: false }

const queryCapabilities = {
  supportsPagination: true,
  supportsOrderBy: true,
  supportsStatistics: true,
  supportsDistinct: true,
  supportsQueryWithDistance: true,
  supportsReturningQueryExtent: true,
  supportsSqlExpression: false,
}

/** Servers before version 10.1 don't report their query capabilities. */
function queryCapabilitiesOf({ version = currentVersion, lacksPages, lacksOrder }: Limits = {}) {
  if (version < 10.1) return undefined
  return { ...queryCapabilities, supportsPagination: !lacksPages, supportsOrderBy: !lacksOrder }
}

export function describeField({ defaultValue, computed, axis, ...field }: Field) {
  return { domain: null, ...field, ...(axis && { editable: false }) }
}

export const isObjectId = ({ type }: Field) => type === 'corvaneFieldTypeOID'
const isGlobalId = ({ type }: Field) => type === 'corvaneFieldTypeGlobalID'

export function describeLayer(
  service: ServiceEntry,
  layer: LayerEntry,
  kind: Kind,
  extent: Extent | null,
  timeExtent?: TimeExtent,
): object {
  const parent = service.layers.find(({ id }) => id === layer.parent)
  const isGroup = layer.type === 'Group Layer'
  const editable = isEditable(service, kind)
  const nameOf = (name = '') => (layer.limits?.hasLowercaseFields ? name.toLowerCase() : name)
  return {
    currentVersion: layer.limits?.version ?? currentVersion,
    id: layer.id,
    name: layer.name,
    type: layer.type,
    description: layer.description ?? '',
    copyrightText: service.copyright ?? '',
    parentLayer: parent ? { id: parent.id, name: parent.name } : null,
    subLayers: childrenOf(service, layer.id).map(({ id, name }) => ({ id, name })),
    defaultVisibility: !layer.hidden,
    minScale: layer.minScale ?? 0,
    maxScale: layer.maxScale ?? 0,
    capabilities: capabilitiesOf(service, kind),
    ...(!isGroup && {
      ...(layer.geometryType && {
        geometryType: layer.geometryType,
        extent,
        drawingInfo: {
          renderer: layer.renderer,
          transparency: layer.transparency ?? 0,
          labelingInfo: layer.labelingInfo ?? null,
        },
        hasLabels: !!layer.labelingInfo,
        hasM: false,
        hasZ: false,
        allowGeometryUpdates: editable,
      }),
      objectIdField: nameOf(layer.fields?.find(isObjectId)?.name),
      globalIdField: layer.fields?.find(isGlobalId)?.name ?? '',
      displayField: nameOf(layer.displayField),
      typeIdField: layer.typeIdField ?? null,
      types: layer.types ?? [],
      templates: layer.templates ?? [],
      fields: layer.fields?.map((field) => {
        const { defaultValue = null, ...rest } = field
        return { ...describeField(rest), defaultValue, name: nameOf(field.name) }
      }),
      relationships: layer.relationships ?? [],
      hasAttachments: !!layer.hasAttachments,
      htmlPopupType: 'corvaneServerHTMLPopupTypeAsHTMLText',
      ...(layer.timeInfo && { timeInfo: describeTime(layer.timeInfo, editable, timeExtent) }),
      ...(layer.tracking && { editFieldsInfo: layer.tracking }),
      ...(service.ownRecords && { ownershipBasedAccessControlForFeatures: ownership }),
      maxRecordCount: maxRecordsOf(service),
      supportedQueryFormats: 'JSON',
      supportsStatistics: true,
      supportsAdvancedQueries: true,
      supportsRollbackOnFailureParameter: editable,
      supportsStamps: editable,
      supportsApplyEditsWithGlobalIds: editable && layer.fields?.some(isGlobalId),
      advancedQueryCapabilities: queryCapabilitiesOf(layer.limits),
      isDataVersioned: false,
      hasStaticData: !editable,
    }),
  }
}

export function describeService(
  service: ServiceEntry,
  kind: Kind,
  reference: SpatialReference,
  extent: Extent,
  timeExtent?: TimeExtent,
): object {
  const unitName = reference.geographic ? 'corvaneDecimalDegrees' : 'corvaneMeters'
  const fullExtent = service.fullExtent ? extentOf(service.fullExtent, reference) : extent
  const common = {
    currentVersion,
    serviceDescription: service.description,
    description: service.description,
    copyrightText: service.copyright ?? '',
    capabilities: capabilitiesOf(service, kind),
    spatialReference: reference.json,
    initialExtent: service.initialExtent ? extentOf(service.initialExtent, reference) : fullExtent,
    fullExtent,
    units: unitName,
    ...(timeExtent && { timeInfo: { timeExtent, timeReference, hasLiveData: isEditable(service, kind) } }),
    maxRecordCount: maxRecordsOf(service),
    supportedQueryFormats: 'JSON',
    layers: service.layers
      .filter(({ type }) => type !== 'Table')
      .map((layer) => ({
        id: layer.id,
        name: layer.name,
        type: layer.type,
        geometryType: layer.geometryType,
        parentLayerId: layer.parent ?? -1,
        defaultVisibility: !layer.hidden,
        subLayerIds: layer.type === 'Group Layer' ? childrenOf(service, layer.id).map(({ id }) => id) : null,
        minScale: layer.minScale ?? 0,
        maxScale: layer.maxScale ?? 0,
      })),
    tables: service.layers.filter(({ type }) => type === 'Table').map(({ id, name }) => ({ id, name })),
  }
  if (kind === 'FeatureServer') {
    const editable = isEditable(service, kind)
    return { ...common, allowGeometryUpdates: editable, hasStaticData: !editable, syncEnabled: false }
  }
  return {
    ...common,
    mapName: service.name.slice(service.name.lastIndexOf('/') + 1),
    singleFusedMapCache: !!service.tileStyle,
    ...(service.tileStyle && { tileInfo: tileInfoOf(service) }),
    supportsDynamicLayers: true,
    supportedImageFormatTypes: 'PNG32,PNG24,PNG,JPG',
    exportTilesAllowed: false,
    maxImageWidth: 4096,
    maxImageHeight: 4096,
    documentInfo: { Title: service.name, Subject: service.description, Author: '', Keywords: '' },
  }
}

function tileInfoOf({ maxLevel = lastLevel }: ServiceEntry): object {
  return { ...tileInfo, lods: tileInfo.lods.filter(({ level }) => level <= maxLevel) }
}

export function isEditable(service: ServiceEntry, kind: Kind): boolean {
  return kind === 'FeatureServer' && !!service.editable
}

function capabilitiesOf(service: ServiceEntry, kind: Kind): string {
  if (kind === 'MapServer') return 'Map,Query,Data'
  return isEditable(service, kind) ? ['Query', ...rightsOf(service), 'Editing'].join() : 'Query'
}

export function rightsOf({ rights = ['Create', 'Update', 'Delete'] }: ServiceEntry): EditRight[] {
  return rights
}

/** Only a record's owner can change it. Records without an owner can be changed by everyone. */
const ownership = {
  allowOthersToQuery: true,
  allowOthersToUpdate: false,
  allowOthersToDelete: false,
  allowAnonymousToUpdate: true,
  allowAnonymousToDelete: true,
}

function childrenOf(service: ServiceEntry, id: number): LayerEntry[] {
  return service.layers.filter(({ parent }) => parent === id)
}

function describeTime(
  { startTimeField, endTimeField = undefined }: NonNullable<LayerEntry['timeInfo']>,
  hasLiveData: boolean,
  timeExtent?: TimeExtent,
) {
  return {
    startTimeField,
    endTimeField: endTimeField ?? null,
    trackIdField: null,
    timeExtent,
    timeReference,
    hasLiveData,
    timeInterval: 1,
    timeIntervalUnits: 'corvaneTimeUnitsDays',
    exportOptions: { useTime: true, timeDataCumulative: false, timeOffset: null, timeOffsetUnits: null },
  }
}

function extentOf([xmin, ymin, xmax, ymax]: number[], { json }: SpatialReference): Extent {
  return { xmin, ymin, xmax, ymax, spatialReference: json }
}
