import { fieldsToRead } from 'rules/fields/getCodedValueName'
import Point from '../../geometry/Point'
import { getUnitValueForSR } from '../../geometry/scaleUtils'
import type Graphic from '../../graphic'
import type FeatureLayer from '../../layers/FeatureLayer'
import Query from '../../tasks/query'
import cancelOnAbort from './cancelOnAbort'
import createWhereClause from './createWhereClause'
import { checkFields, getDisplayField, getNameFields, getSearchFields } from './fields'
import { getSearchExtent, type RequestOptions } from './searchLocator'
import { getReference } from './toResult'
import type { SearchRequest, SearchSource } from './types'

/** Records that contain a text, with only the fields that name them. Undefined if no field can contain it. */
export async function suggestRecords(
  source: SearchSource,
  text: string,
  { map, limit: num, signal }: RequestOptions,
): Promise<Graphic[] | undefined> {
  const layer = source.featureLayer!
  const outFields = getNameFields(source, true)
  const searchFields = getSearchFields(source)
  checkFields(layer, [getDisplayField(source), ...outFields, ...searchFields])
  const where = createWhereClause(text, layer, searchFields)
  if (!where) return undefined
  const query = new Query({
    ...source.suggestQueryParams,
    where,
    num,
    outFields: fieldsToRead([...new Set([...outFields, layer.objectIdField])], layer),
    returnGeometry: false,
    outSpatialReference: getReference(map),
    geometry: getSearchExtent(source, map),
  })
  return queryFeatures(layer, query, signal)
}

/** Finds records by text or location, or a single one by its ID. */
export async function findRecords(
  source: SearchSource,
  request: SearchRequest,
  { map, limit, signal }: RequestOptions,
): Promise<Graphic[] | undefined> {
  const layer = source.featureLayer!
  const searchFields = getSearchFields(source)
  checkFields(layer, [getDisplayField(source), ...searchFields])
  const reference = getReference(map)
  const query = new Query({
    ...source.searchQueryParams,
    outSpatialReference: reference,
    // One meter, in the map's units.
    maxAllowableOffset: 1 / getUnitValueForSR(reference),
    returnGeometry: true,
    outFields: getOutFields(source),
  })
  const { text, geometry, point, latlon, _objectId: id } = request
  if (id != null) query.objectIds = [id]
  else {
    if (isPaged(source)) query.num = limit
    query.geometry = getSearchExtent(source, map)
    if (text) {
      query.where = createWhereClause(text, layer, searchFields, source.exactMatch)
      if (!query.where) return undefined
    } else if (geometry || point || latlon) query.geometry = geometry ?? point ?? new Point(latlon!, 4326)
    else if (text === '') return []
    else throw new Error('Invalid query type for FeatureLayer')
  }
  return queryFeatures(layer, query, signal)
}

/** The requested fields, and those that name a record. */
function getOutFields(source: SearchSource): string[] {
  const layer = source.featureLayer!
  const requested = source.outFields ?? layer.outFields
  if (requested.includes('*')) return ['*']
  const nameFields = getNameFields(source, false).filter((name) => layer.getField(name))
  return fieldsToRead([...new Set([...requested, ...nameFields])], layer)
}

/** Whether a source can limit the number of its results. Otherwise, it provides no suggestions. */
export function isPaged({ locator, featureLayer }: SearchSource): boolean {
  return !!locator || !!featureLayer?.supportsPagination || !featureLayer?.hasService
}

async function queryFeatures(layer: FeatureLayer, query: Query, signal?: AbortSignal): Promise<Graphic[]> {
  return (await cancelOnAbort(signal, layer.queryFeatures(query))).features
}
