import type Geometry from 'corvane/geometry/Geometry'
import type Graphic from 'corvane/graphic'
import { nullIfUnsupported } from 'corvane/io/ServiceError'
import type { FieldJSON } from 'corvane/layers/Field'
import describeRecords from 'corvane/layers/features/describeRecords'
import type { LayerDefinitionJSON, Relationship } from 'corvane/layers/features/description'
import readPages from 'corvane/layers/features/readPages'
import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import QueryTask, { type RelatedRecords } from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import RelationshipQuery from 'corvane/tasks/RelationshipQuery'
import { fieldsToRead } from 'rules/fields/getCodedValueName'
import { findMissing, readByIds } from 'rules/records/keys'
import readSortEntry from 'rules/where/readSortEntry'
import type { QueryTaskConfig, StoredQuery } from './QueryConfig'

/** A relationship with the name, fields, and types of its table. */
export type DescribedRelationship = Relationship &
  Pick<LayerDefinitionJSON, 'typeIdField' | 'types'> & { fields: FieldJSON[] }

export type QueriedLayer = Omit<LayerDefinitionJSON, 'relationships'> & {
  relationships: DescribedRelationship[]
}

/** How a layer's results are read: in ordered pages, by record IDs, or all at once. */
export const queryTypes = { pages: 1, ids: 2, single: 3 }

/** An entry in the list of queries. It keeps the layer's description as long as the widget exists. */
export interface TaskEntry {
  singleConfig: StoredQuery
  layerInfo?: QueriedLayer
}

export interface TaskState {
  queryTr: TaskEntry | null
  config: QueryTaskConfig | null
  layerInfo: QueriedLayer | null
  askForValues: boolean | null
  queryType: number
  query: {
    maxRecordCount: number
    resultLayer: GraphicsLayer | null
    where: string
    geometry: Geometry | null
    /** The number of results received so far, or if records are read by ID, the index of the next ID to request. */
    nextIndex: number
    allCount: number
    /** False if the service has more results than it returns. */
    isComplete?: boolean
    objectIds: (number | string)[]
  }
}

export interface QueryResult {
  features: Graphic[]
  /** In the order of the layer's relationships, like `relatedTableIds`. */
  relatedResults: RelatedRecords[]
  relatedTableIds: number[]
}

/** Runs a query page by page, and reads the records that are related to each page. */
export default class SingleTask {
  /** IDs of records that were missing from a response. They are requested once more, and then considered deleted. */
  #retriedIds = new Set<number | string>()

  static getCleanCurrentAttrsTemplate(): TaskState {
    return {
      queryTr: null,
      config: null,
      layerInfo: null,
      askForValues: null,
      queryType: -1,
      query: {
        maxRecordCount: 1000,
        resultLayer: null,
        where: '',
        geometry: null,
        nextIndex: 0,
        allCount: 0,
        objectIds: [],
      },
    }
  }

  constructor(
    private map: CorvaneMap,
    private currentAttrs = SingleTask.getCleanCurrentAttrsTemplate(),
  ) {}

  getCurrentAttrs(): TaskState {
    return this.currentAttrs
  }

  resetCurrentAttrs(): void {
    this.currentAttrs = SingleTask.getCleanCurrentAttrsTemplate()
  }

  executeQueryForFirstTime(): Promise<QueryResult> {
    const { queryType, query } = this.currentAttrs
    const { where, geometry } = query
    if (queryType === queryTypes.pages) return this.doQuery_SupportOrderByAndPagination(where, geometry)
    if (queryType === queryTypes.ids) return this.doQuery_SupportObjectIds(where, geometry)
    return this.doQuery_NotSupportObjectIds(where, geometry)
  }

  executeQueryWhenScrollToBottom(): Promise<QueryResult> | null {
    const { queryType } = this.currentAttrs
    if (queryType === queryTypes.pages) return this.onResultsScroll_SupportOrderByAndPagination()
    return queryType === queryTypes.ids ? this.onResultsScroll_SupportObjectIds() : null
  }

  /** Reads all pages into one result. */
  async executeQueryForAll(signal?: AbortSignal): Promise<QueryResult> {
    const result = await this.executeQueryForFirstTime()
    while (this.hasMore && !signal?.aborted) {
      const { features, relatedResults } = (await this.executeQueryWhenScrollToBottom())!
      for (const feature of features) result.features.push(feature)
      for (const [index, records] of relatedResults.entries())
        Object.assign(result.relatedResults[index]!, records)
    }
    return result
  }

  get hasMore(): boolean {
    const { queryType, query } = this.currentAttrs
    if (queryType === queryTypes.pages) return query.nextIndex < query.allCount
    return queryType === queryTypes.ids && query.nextIndex < query.objectIds.length
  }

  // Ordered pages

  async doQuery_SupportOrderByAndPagination(where: string, geometry: Geometry | null): Promise<QueryResult> {
    const { query } = this.currentAttrs
    Object.assign(query, { where, geometry })
    query.allCount = await this.task.executeForCount(this.createQuery({ where, geometry }))
    query.nextIndex = 0
    return query.allCount ? this.readPage() : emptyResult()
  }

  async onResultsScroll_SupportOrderByAndPagination(): Promise<QueryResult> {
    return this.hasMore ? this.readPage() : emptyResult()
  }

  private async readPage(): Promise<QueryResult> {
    const { config, query } = this.currentAttrs
    const { where, geometry, nextIndex: start, maxRecordCount: num } = query
    const getFieldName = (entry: string) => readSortEntry(entry).name
    // Services reject queries that sort by a missing field.
    const orderByFields = (config!.orderByFields ?? []).filter((entry) => this.hasField(getFieldName(entry)))
    const outFields = [...new Set([...this._getOutputFields(), ...orderByFields.map(getFieldName)])]
    const pageQuery = this.createQuery({
      where,
      geometry,
      returnGeometry: true,
      outFields,
      start,
      num,
      orderByFields,
    })
    const { features } = await this.task.execute(pageQuery)
    const result = await this.addRelatedRecords(features)
    // An empty page means that records were deleted since they were counted.
    query.nextIndex = features.length ? start + features.length : query.allCount
    return result
  }

  // Records by ID

  async doQuery_SupportObjectIds(where: string, geometry: Geometry | null): Promise<QueryResult> {
    const { query } = this.currentAttrs
    const objectIds = await nullIfUnsupported(() =>
      this.task.executeForIds(this.createQuery({ where, geometry })),
    )
    if (!objectIds) {
      const all = await this.doQuery_NotSupportObjectIds(where, geometry)
      // Set this only after all results have been read. If that fails, the server may be down, and list IDs next time.
      this.currentAttrs.queryType = queryTypes.single
      return all
    }
    Object.assign(query, { where, geometry, objectIds, allCount: objectIds.length, nextIndex: 0 })
    this.#retriedIds.clear()
    return this.readSlice()
  }

  async onResultsScroll_SupportObjectIds(): Promise<QueryResult> {
    return this.readSlice()
  }

  private async readSlice(): Promise<QueryResult> {
    const { query, config } = this.currentAttrs
    const { nextIndex, objectIds, maxRecordCount } = query
    const ids = objectIds.slice(nextIndex, nextIndex + maxRecordCount)
    if (!ids.length) return emptyResult()
    const [{ features }, related] = await Promise.all([
      this._queryByObjectIds(ids, true),
      this._queryRelatedFeaturesById(ids),
    ])
    const { objectIdField: key } = config!
    // Without an ID field, missing records can't be identified.
    const missing = this.hasField(key) ? findMissing(ids, features, key) : []
    // If the service returns fewer records than its description promises, request the rest next, and from now on only
    // as many as it returns. Records that were deleted are requested only once more.
    const retried = features.length ? missing.filter((id) => !this.#retriedIds.has(id)) : []
    for (const id of retried) this.#retriedIds.add(id)
    objectIds.splice(nextIndex + ids.length, 0, ...retried)
    if (retried.length > ids.length / 10) query.maxRecordCount = features.length
    query.nextIndex = nextIndex + ids.length
    // If all records of this slice were deleted, there may still be later ones.
    return features.length ? { features, ...related } : this.readSlice()
  }

  async _queryByObjectIds(objectIds: (number | string)[], returnGeometry: boolean): Promise<FeatureSet> {
    const query = this.createQuery({ outFields: this._getOutputFields(), returnGeometry })
    const { objectIdField } = this.currentAttrs.config!
    return readByIds((options) => this.task.execute(new Query(options)), query, objectIds, objectIdField)
  }

  // All at once

  async doQuery_NotSupportObjectIds(where: string, geometry: Geometry | null): Promise<QueryResult> {
    const { query } = this.currentAttrs
    Object.assign(query, { where, geometry })
    const outFields = this._getOutputFields()
    const fullQuery = this.createQuery({ where, geometry, returnGeometry: true, outFields })
    const found: Graphic[] = []
    const pages = readPages(this.task.url, fullQuery)
    for await (const { features } of pages) for (const feature of features) found.push(feature)
    Object.assign(query, { allCount: found.length, isComplete: pages.isComplete })
    return { ...emptyResult(), features: found }
  }

  // Used by all query types

  private get task(): QueryTask {
    return new QueryTask(this.currentAttrs.config!.url)
  }

  private createQuery({ outFields, ...parts }: Partial<Query>): Query {
    const { spatialReference: outSpatialReference } = this.map
    const fieldOptions = outFields && {
      outFields: fieldsToRead(outFields, this.currentAttrs.layerInfo ?? {}),
    }
    return new Query({ ...parts, ...fieldOptions, outSpatialReference })
  }

  private async addRelatedRecords(features: Graphic[]): Promise<QueryResult> {
    const { objectIdField } = this.currentAttrs.config!
    const ids = features.map(({ attributes }) => Number.parseInt(String(attributes[objectIdField]), 10))
    return { features, ...(await this._queryRelatedFeaturesById(ids.filter(Number.isFinite))) }
  }

  async _queryRelatedFeaturesById(
    objectIds: (number | string)[],
  ): Promise<Pick<QueryResult, 'relatedResults' | 'relatedTableIds'>> {
    const relationships = objectIds.length ? (this.currentAttrs.layerInfo?.relationships ?? []) : []
    const relatedResults = await Promise.all(
      relationships.map(({ id, fields }) => {
        const query = new RelationshipQuery()
        Object.assign(query, { objectIds, relationshipId: id, outFields: fields.map(({ name }) => name) })
        return this.task.executeRelationshipQuery(query)
      }),
    )
    return { relatedResults, relatedTableIds: relationships.map(({ id }) => id) }
  }

  /** The fields that results need for their rows, title, and ID, if the layer has them. */
  _getOutputFields(): string[] {
    const { popup, objectIdField } = this.currentAttrs.config!
    const titleFields = [...popup.title.matchAll(/\$\{([^{}]+)\}/g)].map(([, name]) => name!)
    const fieldNames = new Set([...popup.fields.map(({ name }) => name), objectIdField, ...titleFields])
    return [...fieldNames].filter((name) => this.hasField(name))
  }

  private hasField(field: string): boolean {
    return !!this.currentAttrs.layerInfo?.fields?.some(({ name }) => name === field)
  }

  /** The layer's description. Each relationship includes the name and fields of its table. */
  async _getLayerInfoWithRelationships(url: string, signal?: AbortSignal): Promise<QueriedLayer> {
    const describe = (layerUrl: string) => describeRecords(layerUrl, { signal })
    const layer = await describe(url)
    const serviceUrl = url.slice(0, url.lastIndexOf('/'))
    const relationships = await Promise.all(
      (layer.relationships ?? []).map(async (relationship) => {
        const table = await describe(`${serviceUrl}/${relationship.relatedTableId}`)
        const { name, fields, typeIdField, types } = table
        return {
          ...{ ...relationship, typeIdField, types },
          name: name ?? relationship.name,
          fields: fields.filter(({ type }) => type !== 'corvaneFieldTypeGeometry'),
        }
      }),
    )
    return { ...layer, relationships }
  }
}

function emptyResult(): QueryResult {
  return { features: [], relatedResults: [], relatedTableIds: [] }
}

export function getQueryType({ advancedQueryCapabilities, currentVersion, ...layer }: QueriedLayer): number {
  const { supportsOrderBy, supportsPagination } = advancedQueryCapabilities ?? {}
  if (supportsOrderBy && supportsPagination) return queryTypes.pages
  return Number.parseFloat(String(currentVersion)) >= 10 || 'typeIdField' in layer
    ? queryTypes.ids
    : queryTypes.single
}
