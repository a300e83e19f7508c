/** A field that reports can be counted by. */
export interface DashboardFieldInfo {
  /** As the review service calls it, or "LIFECYCLEPHASE", which is computed from the status. */
  dashboardFieldName: string
  alias: string
  isVisible: boolean
  /** Chosen at the start. */
  isDefault: boolean
}

export default interface DashboardConfig extends Record<string, unknown> {
  /** The review extension of a map service. */
  vqsSOEURL?: string
  dashboardFieldNames?: DashboardFieldInfo[]
  /** So many values have a bar of their own; the others are one together. */
  numberChartSections?: number
  /** Areas are chosen from a layer, unless it says "false". */
  includeGeographicFilter?: string
  /** The layer of these areas, and the map service that shows it. */
  selectUrl?: string
  selectMapUrl?: string
  /** Makes one area of several. */
  geometryServiceURL?: string
}
