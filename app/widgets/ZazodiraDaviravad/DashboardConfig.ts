/** A field that reports can be counted by. */
export interface DashboardFieldInfo {
  /** The name in the review service, or "LIFECYCLEPHASE", which is calculated from the status. */
  dashboardFieldName: string
  alias: string
  isVisible: boolean
  /** Whether the field is selected at first. */
  isDefault: boolean
}

export default interface DashboardConfig extends Record<string, unknown> {
  /** The review extension of a map service. */
  vqsSOEURL?: string
  dashboardFieldNames?: DashboardFieldInfo[]
  /** The number of values with their own bar or slice. All others are combined. */
  numberChartSections?: number
  /** Users can select areas from a layer, unless this is "false". */
  includeGeographicFilter?: string
  /** The layer with these areas, and the map service that shows it. */
  selectUrl?: string
  selectMapUrl?: string
  /** The service that merges several areas into one. */
  geometryServiceURL?: string
}
