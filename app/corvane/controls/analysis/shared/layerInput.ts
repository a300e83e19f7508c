import readWhere from 'rules/where/readWhere'
import toDateInputValue from 'toolkit/toDateInputValue'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type { FeatureCollectionJSON, LayerDefinitionJSON } from '../../../layers/features/description'
import { isInTime } from '../../../layers/features/queryGraphics'
import nameInClause from '../../../layers/nameInClause'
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
  const { _time: time, timeInfo } = layer
  const expression = layer.getDefinitionExpression()
  if (!(expression || time) || !json.featureSet) return json
  const matches = readWhere(expression ?? '', layer.fields)
  const features = json.featureSet.features?.filter(
    ({ attributes }) => matches(attributes ?? {}) && (!time || isInTime(attributes ?? {}, timeInfo!, time)),
  )
  return { ...json, featureSet: { ...json.featureSet, features } }
}

function joinConditions(expression: string | null, clause: string): string {
  if (!expression || !clause) return expression || clause
  const hasOr = /\bor\b/i.test(expression.replace(/"[^"]*"|'[^']*'/g, ''))
  return `${hasOr ? `(${expression})` : expression} AND ${clause}`
}

const minTimestampVersion = 10.2

/** A condition for what the layer shows at the map's time. */
function createTimeClause(layer: FeatureLayer): string {
  const { url, timeInfo, version, _time: time } = layer
  const isHosted = isHostedService(url)
  if (!timeInfo || !time || !(isHosted || (version ?? 0) >= minTimestampVersion)) return ''
  // Services store times in UTC.
  const toLiteral = (date: Date) =>
    `${isHosted ? '' : 'timestamp '}'${date.toISOString().slice(0, 23).replace('T', ' ').replace('.000', '')}'`
  const [from, to] = [time.startTime, time.endTime].map((date) => date && toLiteral(date))
  const { startTimeField, endTimeField } = timeInfo
  const [start, end] = [startTimeField || endTimeField, endTimeField].map((name) => nameInClause(name ?? ''))
  const clauses =
    startTimeField && endTimeField
      ? // As in `spanOf`, but some services don't support COALESCE.
        [
          from && `(${end} >= ${from} OR (${end} IS NULL AND ${start} IS NOT NULL))`,
          to && `(${start} <= ${to} OR (${start} IS NULL AND ${end} <= ${to}))`,
        ]
      : [from && `${start} >= ${from}`, to && `${start} <= ${to}`]
  return clauses.filter(Boolean).join(' AND ')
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
