import type Geometry from '../../geometry/Geometry'
import type Graphic from '../../graphic'
import createIdempotencyKey from '../../io/createIdempotencyKey'
import FeatureEditResult from '../../layers/FeatureEditResult'
import { type CancellablePromise, ServiceError } from '../../request'
import FeatureSet, { type FeatureSetJSON } from '../FeatureSet'
import _VQSBaseTask, { createUnexpectedError, required } from './_VQSBaseTask'
import type ReviewerAttributes from './ReviewerAttributes'
import type ReviewerFilters from './ReviewerFilters'

interface WriteResponse {
  result?: string
  messages?: string | string[]
}

interface ChangeJSON {
  objectId: number
  success: boolean
  description?: string
}

/** Writes and reads reports about errors in the data. */
export default class ReviewerResultsTask extends _VQSBaseTask {
  override readonly declaredClass = 'corvane.tasks.vettra.ReviewerResultsTask'

  constructor(url: string) {
    super(url)
    this._eventMap = {
      ...this._eventMap,
      'get-results-complete': true,
      'write-result-complete': true,
      'write-feature-as-result-complete': true,
      'get-layer-definition-complete': true,
      'get-batch-run-details-complete': true,
      'update-lifecycle-status-complete': true,
    }
  }

  onGetResultsComplete(_result: { featureSet: FeatureSet }): void {}
  onWriteResultComplete(_result: { success: boolean }): void {}
  onWriteFeatureAsResultComplete(_result: { success: boolean }): void {}
  onGetLayerDefinitionComplete(_result: { whereClause: string }): void {}
  onGetBatchRunDetailsComplete(_result: { featureSet: FeatureSet }): void {}
  onUpdateLifecycleStatusComplete(_result: { featureEditResults: FeatureEditResult[] }): void {}

  getResults(
    queryParameters: { toJSON(): string },
    filters?: ReviewerFilters | null,
  ): CancellablePromise<{ featureSet: FeatureSet }> {
    return this.callExtension('getResults', '/ReviewerResults/getResults', readFeatures, {
      content: { queryParameters: queryParameters.toJSON(), ...encodeFilters(filters) },
    })
  }

  /** Reports something that is at a location, or is missing there. */
  writeResult(attributes: ReviewerAttributes, geometry: Geometry): CancellablePromise<{ success: boolean }> {
    return this.#writeReport('writeResult', attributes, { geometry })
  }

  /** Reports a feature. */
  writeFeatureAsResult(
    attributes: ReviewerAttributes,
    feature: Graphic,
  ): CancellablePromise<{ success: boolean }> {
    return this.#writeReport('writeFeatureAsResult', attributes, { feature })
  }

  /** The `where` clause that limits a layer of the review service to the reports that match a filter. */
  getLayerDefinition(filters?: ReviewerFilters | null): CancellablePromise<{ whereClause: string }> {
    const read = ({ whereClause }: { whereClause?: string }) => ({ whereClause: required(whereClause) })
    return this.callExtension('getLayerDefinition', '/ReviewerResults/getLayerDefinition', read, {
      content: encodeFilters(filters),
    })
  }

  getBatchRunDetails(batchRunIds: (string | number)[]): CancellablePromise<{ featureSet: FeatureSet }> {
    return this.callExtension('getBatchRunDetails', '/ReviewerResults/getBatchRunDetails', readFeatures, {
      content: { batchRunIds: JSON.stringify(batchRunIds) },
    })
  }

  /** Changes the life cycle status of all reports that match a filter. Each result tells whether this succeeded. */
  updateLifecycleStatus(
    sessionId: number,
    lifecycleStatus: number,
    technicianName: string,
    filters: ReviewerFilters,
  ): CancellablePromise<{ featureEditResults: FeatureEditResult[] }> {
    const read = ({ updateResults }: { updateResults?: ChangeJSON[] }) => ({
      featureEditResults: (updateResults ?? []).map(
        // The service returns a description for each report, even if there was no error.
        ({ objectId, success, description }) =>
          Object.assign(new FeatureEditResult({ objectId, success }), { error: new Error(description) }),
      ),
    })
    return this.callExtension('updateLifecycleStatus', '/ReviewerResults/updateLifecycleStatus', read, {
      content: { sessionId, lifecycleStatus, technicianName, filtersArray: filters.toJSON() },
      usePost: true,
    })
  }

  getResultsFieldNames(): string[] {
    return [
      ...['recordId', 'objectId', 'subtype', 'category', 'sessionId', 'checktitle', 'resourceName'],
      ...['checkName', 'notes', 'severity', 'reviewStatus', 'correctionStatus', 'verificationStatus'],
      ...['reviewTechnician', 'correctionTechnician', 'verificationTechnician', 'reviewDateUtc'],
      ...['correctionDateUtc', 'verificationDateUtc', 'lifecycleStatus'],
    ]
  }

  #writeReport(operation: string, attributes: ReviewerAttributes, subject: object) {
    const read = ({ result, messages }: WriteResponse) => {
      if (result === 'error') throw new ServiceError([messages ?? []].flat().join(' '), 'error')
      if (result !== 'success') throw createUnexpectedError()
      return { success: true }
    }
    const content = {
      idempotencyKey: createIdempotencyKey(),
      reviewerAttributes: attributes.toJSON(),
      ...this._encode(subject),
    }
    return this.callExtension(operation, `/ReviewerResults/${operation}`, read, { content, usePost: true })
  }
}

function encodeFilters(filters: ReviewerFilters | null | undefined): object {
  return filters ? { filtersArray: filters.toJSON() } : {}
}

function readFeatures(response: FeatureSetJSON): { featureSet: FeatureSet } {
  required(response.features)
  required(response.fieldAliases)
  required(response.fields)
  return { featureSet: new FeatureSet(response) }
}
