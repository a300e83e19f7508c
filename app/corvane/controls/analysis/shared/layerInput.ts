import readWhere from 'rules/where/readWhere'
import dayText from 'toolkit/dayText'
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
  return `${dayText(date)} ${date.toTimeString().slice(0, 8)}`
}

/** Entries for ready-to-use layers have the layer itself in `lyr`. */
export function constructAnalysisInputLyrObj(given: FeatureLayer | { lyr: FeatureLayer }): InputLayer {
  const layer = 'lyr' in given ? given.lyr : given
  const { url, credential } = layer
  if (!url || !layer.isServed) return collectionOf(layer)
  const { path, query } = urlToObject(url)
  const filter = joinConditions(layer.getDefinitionExpression(), timeClause(layer))
  return {
    ...(filter && { filter }),
    ...(credential && { serviceToken: credential.token }),
    ...query,
    url: path,
  }
}

/** The content of a layer that exists only on the page, limited to the records that it shows. */
function collectionOf(layer: FeatureLayer): FeatureCollectionJSON {
  const json = layer.toJson()
  const expression = layer.getDefinitionExpression()
  if (!expression || !json.featureSet) return json
  const fits = readWhere(expression, layer.fields)
  const features = json.featureSet.features?.filter(({ attributes }) => fits(attributes ?? {}))
  return { ...json, featureSet: { ...json.featureSet, features } }
}

function joinConditions(expression: string | null, clause: string): string {
  if (!expression || !clause) return expression || clause
  const isChoice = /\bor\b/i.test(expression.replace(/'[^']*'/g, ''))
  return `${isChoice ? `(${expression})` : expression} AND ${clause}`
}

const firstWithTimestamps = 10.2

/** A condition for what the layer shows at the map's time. */
function timeClause(layer: FeatureLayer): string {
  const { url, timeInfo, useMapTime, version } = layer
  const time = layer.getMap()?.timeExtent
  const isHosted = isHostedService(url)
  if (!useMapTime || !timeInfo || !time || !(isHosted || (version ?? 0) >= firstWithTimestamps)) return ''
  const field = timeInfo.startTimeField || timeInfo.endTimeField
  const { startTime, endTime } = time
  const literal = (date: Date) => `${isHosted ? '' : 'timestamp '}'${formatDate(date)}'`
  return [startTime && `${field} > ${literal(startTime)}`, endTime && `${field} < ${literal(endTime)}`]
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
