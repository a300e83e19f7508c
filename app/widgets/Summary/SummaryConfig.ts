export type Statistic = 'SUM' | 'AVG' | 'MIN' | 'MAX'

export interface SummaryField {
  type: Statistic
  /** Empty for the field's alias. */
  label: string
  field: string
}

export interface SummaryLayer {
  id?: string
  name?: string
  /** The same as `id`. */
  url?: string
  /** Of the layer; none for a part of a collection. */
  layerUrl?: string
  filterField?: string
  fields?: SummaryField[]
}

export default interface SummaryConfig extends Record<string, unknown> {
  summaryLayer?: SummaryLayer
  showFeatureCount?: boolean
  featureCountLabel?: string
  /** While the widget is open, a layer of points shows as clusters. */
  displayCluster?: boolean
}
