/** One bar or slice. */
export interface SeriesPoint {
  y: number | null
  /** Shown when the user points at the bar or slice. */
  tooltip: string
  text: string
  sortValue?: unknown
  fill?: string
}

export interface ChartLabel {
  /** The position, starting at 1. */
  value: number
  y: number | null
  text: string
  sortValue?: unknown
}

/** The data that a chart of related records is drawn from. */
export default interface ChartData {
  chartSeries: SeriesPoint[]
  chartLabels: ChartLabel[]
  /** A single color for all bars or slices. */
  fill?: string
  /** The palette to take colors from. */
  selectedTheme?: string[]
}
