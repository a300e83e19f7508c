import readWhere from 'rules/where/readWhere'
import toDateInputValue from 'toolkit/toDateInputValue'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type { FeatureCollectionJSON, LayerDefinitionJSON } from '../../../layers/features/description'
import { urlToObject } from '../../../urlUtils'
import settings from '../settings'

/** A layer in the analysis service's format: with its URL, or with all of its content. */
export type InputLayer = { url: string; filter?: string; serviceToken?: string } | FeatureCollectionJSON

/** Whether the online portal hosts the service at a URL. */
export function isHostedService(url?: string | null): boolean {
  return !!url && url.includes(`${settings.hostingDomain}/`) && /\/\/(services|tiles|features)/.test(url)
}

/** "2026-05-03 14:30:00", in the user's time zone. */
export function formatDate(date: Date): string {
  return `${toDateInputValue(date)} ${date.toTimeString().slice(0, 8)}`
}

/** Entries for ready-to-use layers have the layer itself in `lyr`. */
export function constructAnalysisInputLyrObj(entry: FeatureLayer | { lyr: FeatureLayer }): InputLayer {
  const layer = 'lyr' in entry ? entry.lyr : entry
  const { url, credential } = layer
  if (!url || !layer.hasService) return toFeatureCollection(layer)
  const { path, query } = urlToObject(url)
  const filter = joinConditions(layer.getDefinitionExpression(), createTimeClause(layer))
  return {
    ...(filter && { filter }),
    ...(credential && { serviceToken: credential.token }),
    ...query,
    url: path,
  }
}

/** The content of a layer that exists only on the page, limited to the records that it shows. */
function toFeatureCollection(layer: FeatureLayer): FeatureCollectionJSON {
  const json = layer.toJson()
  const expression = layer.getDefinitionExpression()
  if (!expression || !json.featureSet) return json
  const matches = readWhere(expression, layer.fields)
  const features = json.featureSet.features?.filter(({ attributes }) => matches(attributes ?? {}))
  return { ...json, featureSet: { ...json.featureSet, features } }
}

function joinConditions(expression: string | null, clause: string): string {
  if (!expression || !clause) return expression || clause
  const hasOr = /\bor\b/i.test(expression.replace(/'[^']*'/g, ''))
  return `${hasOr ? `(${expression})` : expression} AND ${clause}`
}

const minTimestampVersion = 10.2

/** A condition for what the layer shows at the map's time. */
function createTimeClause(layer: FeatureLayer): string {
  const { url, timeInfo, useMapTime, version } = layer
  const time = layer.getMap()?.timeExtent
  const isHosted = isHostedService(url)
  if (!useMapTime || !timeInfo || !time || !(isHosted || (version ?? 0) >= minTimestampVersion)) return ''
  const field = timeInfo.startTimeField || timeInfo.endTimeField
  const { startTime, endTime } = time
  // Services store times in UTC.
  const toLiteral = (date: Date) =>
    `${isHosted ? '' : 'timestamp '}'${date.toISOString().slice(0, 19).replace('T', ' ')}'`
  return [startTime && `${field} >= ${toLiteral(startTime)}`, endTime && `${field} <= ${toLiteral(endTime)}`]
    .filter(Boolean)
    .join(' AND ')
}

/** Modifies the layer definition, and returns it as the feature collection. */
export function constructAnalysisFeatColl({ layerDefinition, featureSet }: FeatureCollectionJSON) {
  const collection = layerDefinition as LayerDefinitionJSON & Record<string, unknown>
  if ('objectIdField' in collection) {
    collection['objectIdFieldName'] = collection.objectIdField
    delete collection.objectIdField
  }
  collection['features'] = featureSet?.features
  return { featureCollection: collection }
}
