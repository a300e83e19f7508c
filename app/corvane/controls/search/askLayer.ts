import { fieldsToRead } from 'rules/fields/codeName'
import Point from '../../geometry/Point'
import { getUnitValueForSR } from '../../geometry/scaleUtils'
import type Graphic from '../../graphic'
import type FeatureLayer from '../../layers/FeatureLayer'
import Query from '../../tasks/query'
import { type Asking, searchExtentOf } from './askLocator'
import { checkFields, displayFieldOf, namingFields, searchFieldsOf } from './fields'
import stoppedBy from './stoppedBy'
import { referenceOf } from './toResult'
import type { SearchRequest, SearchSource } from './types'
import whereClause from './whereClause'

/** Records that contain a text, with only the fields that name them. Undefined if no field can contain it. */
export async function suggestRecords(
  source: SearchSource,
  text: string,
  { map, limit: num, signal }: Asking,
): Promise<Graphic[] | undefined> {
  const layer = source.featureLayer!
  const outFields = namingFields(source, true)
  const searchFields = searchFieldsOf(source)
  checkFields(layer, [displayFieldOf(source), ...outFields, ...searchFields])
  const where = whereClause(text, layer, searchFields)
  if (!where) return undefined
  const query = new Query({
    ...source.suggestQueryParams,
    where,
    num,
    outFields: fieldsToRead([...new Set([...outFields, layer.objectIdField])], layer),
    returnGeometry: false,
    outSpatialReference: referenceOf(map),
    geometry: searchExtentOf(source, map),
  })
  return featuresOf(layer, query, signal)
}

/** Finds records by text or location, or a single one by its ID. */
export async function findRecords(
  source: SearchSource,
  request: SearchRequest,
  { map, limit, signal }: Asking,
): Promise<Graphic[] | undefined> {
  const layer = source.featureLayer!
  const searchFields = searchFieldsOf(source)
  checkFields(layer, [displayFieldOf(source), ...searchFields])
  const reference = referenceOf(map)
  const query = new Query({
    ...source.searchQueryParams,
    outSpatialReference: reference,
    // One meter, in the map's units.
    maxAllowableOffset: 1 / getUnitValueForSR(reference),
    returnGeometry: true,
    outFields: outFieldsOf(source),
  })
  const { text, geometry, point, latlon, _objectId: id } = request
  if (id != null) query.objectIds = [id]
  else {
    if (isPaged(source)) query.num = limit
    query.geometry = searchExtentOf(source, map)
    if (text) {
      query.where = whereClause(text, layer, searchFields, source.exactMatch)
      if (!query.where) return undefined
    } else if (geometry || point || latlon) query.geometry = geometry ?? point ?? new Point(latlon!, 4326)
    else if (text === '') return []
    else throw new Error('Invalid query type for FeatureLayer')
  }
  return featuresOf(layer, query, signal)
}

/** The requested fields, and those that name a record. */
function outFieldsOf(source: SearchSource): string[] {
  const layer = source.featureLayer!
  const wanted = source.outFields ?? layer.outFields
  if (wanted.includes('*')) return ['*']
  const naming = namingFields(source, false).filter((name) => layer.getField(name))
  return fieldsToRead([...new Set([...wanted, ...naming])], layer)
}

/** Whether a source can limit the number of its results. Otherwise, it provides no suggestions. */
export function isPaged({ locator, featureLayer }: SearchSource): boolean {
  return !!locator || !!featureLayer?.supportsPagination || !featureLayer?.isServed
}

async function featuresOf(layer: FeatureLayer, query: Query, signal?: AbortSignal): Promise<Graphic[]> {
  return (await stoppedBy(signal, layer.queryFeatures(query))).features
}
