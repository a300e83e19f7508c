import type { LayerEntry, ServiceEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { SpatialReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'
import conditionOf, { type Selection } from './conditionOf'
import { describeField, isObjectId } from './describe'
import featureText, { stampColumn } from './featureText'
import maxRecordsOf from './maxRecordsOf'
import {
  isTrue,
  type Parameters,
  readCount,
  readFields,
  readOutputReference,
  readSelection,
} from './parameters'
import querySelection from './querySelection'
import readFeatures from './readFeatures'
import { readOrder } from './readOrder'
import { queryDistinct, queryStatistics } from './statistics'
import Values from './Values'

/** Runs a query. Long lists of features are returned as text that is ready to send. */
export default async function query(
  database: Database,
  service: ServiceEntry,
  layer: LayerEntry,
  rawParameters: Parameters,
): Promise<string | object> {
  const parameters = withSupportedParameters(layer, rawParameters)
  if (!layer.table) throw new ServiceFault(400, 'A group layer has no records.')
  const requested = await readSelection(database, layer, parameters)
  const reference = await readOutputReference(database, parameters.outSR, service.wkid)
  return querySelection(database, layer, requested, (selection) =>
    runQuery(database, service, layer, selection, reference, parameters),
  )
}

async function runQuery(
  database: Database,
  service: ServiceEntry,
  layer: LayerEntry,
  selection: Selection,
  reference: SpatialReference,
  parameters: Parameters,
): Promise<string | object> {
  if (parameters.outStatistics?.trim()) return queryStatistics(database, layer, selection, parameters)
  if (isTrue(parameters.returnDistinctValues)) {
    return queryDistinct(database, layer, selection, parameters, maxRecordsOf(service))
  }
  if (isTrue(parameters.returnExtentOnly)) return queryExtent(database, layer, selection, reference)
  if (isTrue(parameters.returnCountOnly)) {
    return {
      count: (await summarize<{ count: number }>(database, layer, selection, 'count(*)::int AS count')).count,
    }
  }
  if (isTrue(parameters.returnIdsOnly)) return queryIds(database, layer, selection, parameters)
  return queryFeatures(database, service, layer, selection, reference, parameters)
}

/** Removes the parameters that the imitated server ignores. */
function withSupportedParameters({ limits = {} }: LayerEntry, parameters: Parameters): Parameters {
  return {
    ...parameters,
    ...(limits.lacksPages && { resultOffset: undefined, resultRecordCount: undefined }),
    ...(limits.lacksOrder && { orderByFields: undefined }),
    ...(limits.lacksIds && { returnIdsOnly: undefined }),
  }
}

async function queryFeatures(
  database: Database,
  service: ServiceEntry,
  layer: LayerEntry,
  selection: Selection,
  reference: SpatialReference,
  parameters: Parameters,
): Promise<string> {
  const maxRecords = Math.min(maxRecordsOf(service), layer.limits?.maxRecords ?? Number.POSITIVE_INFINITY)
  const limit = Math.min(
    readCount(parameters.resultRecordCount, 'resultRecordCount') || maxRecords,
    maxRecords,
  )
  const values = new Values()
  const condition = conditionOf(layer, selection, values)
  const fields = readFields(layer, parameters.outFields || layer.fields![0].name)
  const hasStamp = isTrue(parameters.returnStamps)
  const feature = featureText(layer, fields, reference, parameters, hasStamp)
  const stamp = hasStamp ? `, xmin::text AS ${quote(stampColumn)}` : ''
  const records = `SELECT *${stamp} FROM ${quote(layer.table!)} WHERE ${condition}
    ORDER BY ${readOrder(layer, parameters.orderByFields)}
    LIMIT ${limit + 1} OFFSET ${readCount(parameters.resultOffset, 'resultOffset') ?? 0}`
  const { features, more } = await readFeatures(database, feature, records, limit, values)
  // The first servers didn't report this.
  const reportsMore = more && !((layer.limits?.version ?? 11) <= 10)
  const header = {
    ...(layer.fields!.some(isObjectId) && { objectIdFieldName: 'OBJECTID' }),
    globalIdFieldName: layer.fields!.find(({ type }) => type === 'corvaneFieldTypeGlobalID')?.name ?? '',
    displayFieldName: layer.displayField ?? '',
    ...(layer.geometryType && { geometryType: layer.geometryType, spatialReference: reference.json }),
    fields: fields.map(describeField),
    ...(reportsMore && { exceededTransferLimit: true }),
  }
  return `${JSON.stringify(header).slice(0, -1)},"features":[${features}]}`
}

async function queryIds(database: Database, layer: LayerEntry, selection: Selection, parameters: Parameters) {
  const values = new Values()
  const condition = conditionOf(layer, selection, values)
  const order = readOrder(layer, parameters.orderByFields)
  const [{ ids }] = await database.query<{ ids: string | null }>(
    `SELECT string_agg("OBJECTID"::text, ',' ORDER BY ${order}) AS ids FROM ${quote(layer.table!)} WHERE ${condition}`,
    values.list,
  )
  return `{"objectIdFieldName":"OBJECTID","objectIds":${ids ? `[${ids}]` : 'null'}}`
}

export async function queryExtent(
  database: Database,
  layer: LayerEntry,
  selection: Selection,
  reference: SpatialReference,
) {
  if (!layer.geometryType) throw new ServiceFault(400, 'A table has no extent.')
  const shape = reference.webMercator ? 'shape' : `ST_Transform(shape, ${Number(reference.srid)})`
  const { count, ...box } = await summarize<
    Record<'xmin' | 'ymin' | 'xmax' | 'ymax' | 'count', number | null>
  >(
    database,
    layer,
    selection,
    // The database computes `ST_Extent` only once for all four sides.
    `count(*)::int AS count, ST_XMin(ST_Extent(${shape})) AS xmin, ST_YMin(ST_Extent(${shape})) AS ymin,
      ST_XMax(ST_Extent(${shape})) AS xmax, ST_YMax(ST_Extent(${shape})) AS ymax`,
  )
  const sides = Object.entries(box).map(([side, value]) => [side, value ?? 'NaN'])
  const extent = Object.fromEntries(sides) as Record<keyof typeof box, number | 'NaN'>
  return { count, extent: { ...extent, spatialReference: reference.json } }
}

async function summarize<T extends Record<string, unknown>>(
  database: Database,
  layer: LayerEntry,
  selection: Selection,
  columns: string,
): Promise<T> {
  const values = new Values()
  const condition = conditionOf(layer, selection, values)
  const [row] = await database.query<T>(
    `SELECT ${columns} FROM ${quote(layer.table!)} WHERE ${condition}`,
    values.list,
  )
  return row
}
