import fieldNameMatcher from 'rules/fields/fieldNameMatcher'
import renameFields from 'rules/records/renameFields'
import { abortable, forwardCancel } from '../deferredUtils'
import Extent from '../geometry/Extent'
import type { ExtentJSON } from '../geometry/Geometry'
import { normalize } from '../geometry/normalizeUtils'
import type { CancellablePromise, ServiceError } from '../request'
import FeatureSet, { type FeatureSetJSON, type FoundFeatures } from './FeatureSet'
import normalizeRecords, { normalizeFields, relatedUrl } from './normalizeRecords'
import type Query from './query'
import type RelationshipQuery from './RelationshipQuery'
import Task, { type Callback, type Errback, required } from './Task'

/** Related records by the object ID of the record that they belong to. */
export type RelatedRecords = Record<string | number, FeatureSet>

/** Queries one layer or table of a service. */
export default class QueryTask extends Task {
  override readonly declaredClass = 'corvane.tasks.QueryTask'

  constructor(url: string) {
    super(url)
    this._url.path = this._url.path.replace(/\/+$/, '')
    this._eventMap = {
      complete: ['featureSet'],
      'execute-for-ids-complete': ['objectIds'],
      'execute-for-count-complete': ['count'],
      'execute-for-extent-complete': ['result'],
      'execute-relationship-query-complete': ['relatedRecords'],
    }
    this.registerConnectEvents()
  }

  execute(
    query: Query,
    callback?: Callback<[FeatureSet]>,
    errback?: Errback,
  ): CancellablePromise<FeatureSet> {
    const content = this._content(query)
    const read = (json: FeatureSetJSON) => new FeatureSet(this.#readFeatures(json, content))
    return this.sendAndReport('/query', content, read, { hook: 'onComplete', callback, errback })
  }

  /** Returns the JSON, for callers that create the features from it little by little. */
  async _read(content: Record<string, unknown>, signal: AbortSignal): Promise<FoundFeatures> {
    const json = required(await abortable(this.send<FeatureSetJSON>('/query', content), signal))
    if (content['returnIdsOnly'] || content['returnCountOnly']) return json as FoundFeatures
    return this.#readFeatures(json, content)
  }

  /** A response without a list is an error, not an empty result. */
  #readFeatures(
    json: FeatureSetJSON,
    { outStatistics, groupByFieldsForStatistics, returnDistinctValues }: Record<string, unknown>,
  ): FoundFeatures {
    const result = { ...json, features: json.features === null ? [] : required(json.features) }
    // The names of statistics come from the query.
    if (outStatistics)
      return renameFields(result, fieldNameMatcher(String(groupByFieldsForStatistics ?? '').split(',')))
    return returnDistinctValues ? normalizeFields(result, this.url) : normalizeRecords(result, this.url)
  }

  /** Returns an empty list if nothing matches. */
  executeForIds(
    query: Query,
    callback?: Callback<[(number | string)[]]>,
    errback?: Errback,
  ): CancellablePromise<(number | string)[]> {
    const content = { ...this._content(query), returnIdsOnly: true, returnGeometry: false }
    const read = ({ objectIds }: { objectIds?: (number | string)[] | null }) =>
      objectIds === null ? [] : required(objectIds)
    return this.sendAndReport('/query', content, read, { hook: 'onExecuteForIdsComplete', callback, errback })
  }

  executeForCount(
    query: Query,
    callback?: Callback<[number]>,
    errback?: Errback,
  ): CancellablePromise<number> {
    const content = { ...this._content(query), returnCountOnly: true, returnGeometry: false }
    const first = this.send<CountResponse>('/query', { ...content, returnIdsOnly: true })
    const counted = first.catch((error: ServiceError) => {
      if (Number(error.code) !== 400) throw error
      // Some services return counts, but no lists of IDs.
      return this.send<CountResponse>('/query', content)
    })
    // Old services return IDs instead of a count, or null if nothing matches.
    const read = ({ count, objectIds }: CountResponse): [number] => [
      required(count ?? (objectIds === null ? 0 : objectIds?.length)),
    ]
    return this.reportResult(forwardCancel(first, counted), read, {
      hook: 'onExecuteForCountComplete',
      callback,
      errback,
    })
  }

  executeForExtent(
    query: Query,
    callback?: Callback<[{ count: number; extent: Extent | null }]>,
    errback?: Errback,
  ): CancellablePromise<{ count: number; extent: Extent | null }> {
    const content = {
      ...this._content(query),
      returnExtentOnly: true,
      returnCountOnly: true,
      returnGeometry: false,
    }
    const read = ({ count = 0, extent }: { count?: number; extent?: ExtentJSON | null }) => ({
      count,
      // If nothing matches, services return an extent of "NaN".
      extent: extent && Number.isFinite(Number(extent.xmin ?? Number.NaN)) ? new Extent(extent) : null,
    })
    return this.sendAndReport('/query', content, read, {
      hook: 'onExecuteForExtentComplete',
      callback,
      errback,
    })
  }

  executeRelationshipQuery(
    query: RelationshipQuery,
    callback?: Callback<[RelatedRecords]>,
    errback?: Errback,
  ): CancellablePromise<RelatedRecords> {
    const tableUrl = relatedUrl(this.url, query.relationshipId)
    const read = ({ relatedRecordGroups, ...set }: RelatedResponse): RelatedRecords =>
      Object.fromEntries(
        (relatedRecordGroups === null ? [] : required(relatedRecordGroups)).map((group) => [
          group.objectId,
          new FeatureSet(normalizeFields({ ...set, features: group.relatedRecords }, tableUrl)),
        ]),
      )
    return this.sendAndReport('/queryRelatedRecords', query.toJson(), read, {
      hook: 'onExecuteRelationshipQueryComplete',
      callback,
      errback,
    })
  }

  _content(query: Query): Record<string, unknown> {
    return query.toJson(query.geometry && this.normalization ? normalize(query.geometry) : query.geometry)
  }
}

interface CountResponse {
  count?: number
  objectIds?: unknown[] | null
}

interface RelatedResponse extends FeatureSetJSON {
  relatedRecordGroups?: { objectId: number | string; relatedRecords: FeatureSetJSON['features'] }[] | null
}
