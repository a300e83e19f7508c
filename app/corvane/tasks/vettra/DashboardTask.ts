/*
 * Asks a service how many reports there are for each value of a field, and which fields can be
 * counted that way. Both methods pass `callExtension` an operation name, a path and a reader that
 * turns the raw response into the result. The constructor adds the events of both to the base
 * class's map.
 */
import type { CancellablePromise } from '../../request'
import _VQSBaseTask, { required } from './_VQSBaseTask'
import DashboardResult from './DashboardResult'
import ReviewerFilters from './ReviewerFilters'

interface CountsJSON {
  fieldName?: string
  dashboardResults?: { fieldValue: string | number; count: number }[]
  filters?: unknown
}

/** Counts reports by the values of a field. */
export default class DashboardTask extends _VQSBaseTask {
  override readonly declaredClass = 'corvane.tasks.vettra.DashboardTask'

  constructor(url: string) {
    super(url)
    this._eventMap = {
      ...this._eventMap,
      'get-dashboard-results-complete': true,
      'get-dashboard-field-names-complete': true,
    }
  }

  onGetDashboardResultsComplete(_result: { dashboardResult: DashboardResult }): void {}
  onGetDashboardFieldNamesComplete(_result: { fieldNames: string[] }): void {}

  getDashboardResults(
    fieldName: string,
    filters?: ReviewerFilters | null,
  ): CancellablePromise<{ dashboardResult: DashboardResult }> {
    // Encoding keeps the name within one segment of the path: `a/b` becomes `a%2Fb`.
    const path = `/Dashboard/reviewerResultsBy/${encodeURIComponent(fieldName)}`
    const read = (response: CountsJSON) => {
      const results = required(response.dashboardResults)
      // Values and counts come from the same array, so they have equal lengths and matching
      // positions, which `getCount` of the result relies on.
      const dashboardResult = Object.assign(new DashboardResult(), {
        fieldName: response.fieldName ?? fieldName,
        fieldValues: results.map(({ fieldValue }) => fieldValue),
        counts: results.map(({ count }) => count),
        filters: new ReviewerFilters(),
      })
      dashboardResult.filters.createFromJsonObject(response)
      return { dashboardResult }
    }
    if (!filters) return this.callExtension('getDashboardResults', path, read)
    // Filters go to a path of their own, as content of the request.
    const content = { filtersArray: filters.toJSON() }
    return this.callExtension('getDashboardResults', `${path}/filter`, read, { content })
  }

  /** The fields by which reports can be counted. */
  getDashboardFieldNames(): CancellablePromise<{ fieldNames: string[] }> {
    const read = ({ reviewerResultsBy }: { reviewerResultsBy?: { name: string }[] }) => ({
      fieldNames: required(reviewerResultsBy).map(({ name }) => name),
    })
    return this.callExtension('getDashboardFieldNames', '/Dashboard', read)
  }
}
