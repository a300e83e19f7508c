export type Statistic = 'SUM' | 'AVG' | 'MIN' | 'MAX'

export interface SummaryField {
  type: Statistic
  /** If empty, the field's alias is shown. */
  label: string
  field: string
}

export interface SummaryLayer {
  id?: string
  name?: string
  /** The same as `id`. */
  url?: string
  /** The layer's URL. Layers of a feature collection have none. */
  layerUrl?: string
  filterField?: string
  fields?: SummaryField[]
}

export default interface SummaryConfig extends Record<string, unknown> {
  summaryLayer?: SummaryLayer
  showFeatureCount?: boolean
  featureCountLabel?: string
  /** Whether a point layer is shown as clusters while the widget is open. */
  displayCluster?: boolean
}
