import type Geometry from '../../geometry/Geometry'
import type Graphic from '../../graphic'
import FeatureEditResult from '../../layers/FeatureEditResult'
import { type CancellablePromise, ServiceError } from '../../request'
import FeatureSet, { type FeatureSetJSON } from '../FeatureSet'
import _VQSBaseTask, { needed, unexpected } from './_VQSBaseTask'
import type ReviewerAttributes from './ReviewerAttributes'
import type ReviewerFilters from './ReviewerFilters'

interface WrittenJSON {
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
    return this.askExtension('getResults', '/ReviewerResults/getResults', readFeatures, {
      content: { queryParameters: queryParameters.toJSON(), ...given(filters) },
    })
  }

  /** Reports something that is at a location, or is missing there. */
  writeResult(attributes: ReviewerAttributes, geometry: Geometry): CancellablePromise<{ success: boolean }> {
    return this.#write('writeResult', attributes, { geometry })
  }

  /** Reports a feature. */
  writeFeatureAsResult(
    attributes: ReviewerAttributes,
    feature: Graphic,
  ): CancellablePromise<{ success: boolean }> {
    return this.#write('writeFeatureAsResult', attributes, { feature })
  }

  /** The condition with which a layer of the review service shows the reports that match a filter. */
  getLayerDefinition(filters?: ReviewerFilters | null): CancellablePromise<{ whereClause: string }> {
    const read = ({ whereClause }: { whereClause?: string }) => ({ whereClause: needed(whereClause) })
    return this.askExtension('getLayerDefinition', '/ReviewerResults/getLayerDefinition', read, {
      content: given(filters),
    })
  }

  getBatchRunDetails(batchRunIds: (string | number)[]): CancellablePromise<{ featureSet: FeatureSet }> {
    return this.askExtension('getBatchRunDetails', '/ReviewerResults/getBatchRunDetails', readFeatures, {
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
    return this.askExtension('updateLifecycleStatus', '/ReviewerResults/updateLifecycleStatus', read, {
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

  #write(operation: string, attributes: ReviewerAttributes, what: object) {
    const read = ({ result, messages }: WrittenJSON) => {
      if (result === 'error') throw new ServiceError([messages ?? []].flat().join(' '), 'error')
      if (result !== 'success') throw unexpected()
      return { success: true }
    }
    const content = { reviewerAttributes: attributes.toJSON(), ...this._encode(what) }
    return this.askExtension(operation, `/ReviewerResults/${operation}`, read, { content, usePost: true })
  }
}

function given(filters: ReviewerFilters | null | undefined): object {
  return filters ? { filtersArray: filters.toJSON() } : {}
}

function readFeatures(answer: FeatureSetJSON): { featureSet: FeatureSet } {
  needed(answer.features)
  needed(answer.fieldAliases)
  needed(answer.fields)
  return { featureSet: new FeatureSet(answer) }
}
