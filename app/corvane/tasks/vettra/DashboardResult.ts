import type ReviewerFilters from './ReviewerFilters'

/** The number of reports for each value of a field. */
export default class DashboardResult {
  readonly declaredClass = 'corvane.tasks.vettra.DashboardResult'
  fieldName = ''
  fieldValues: (string | number)[] = []
  /** In the order of the values. */
  counts: number[] = []
  filters: ReviewerFilters | null = null

  getCount(value: string | number): number {
    const { fieldValues, counts } = this
    return fieldValues.length === counts.length ? (counts[fieldValues.indexOf(value)] ?? 0) : 0
  }
}
