/** One bar or slice. */
export interface SeriesPoint {
  y: number | null
  /** What is said of it when it is pointed at. */
  tooltip: string
  text: string
  /** What it is ordered by. */
  sortValue?: unknown
  fill?: string
}

export interface ChartLabel {
  /** Its place, from 1. */
  value: number
  y: number | null
  text: string
  sortValue?: unknown
}

/** What a related chart is drawn from. */
export default interface ChartData {
  chartSeries: SeriesPoint[]
  chartLabels: ChartLabel[]
  /** One colour for all. */
  fill?: string
  /** The palette to take colours from. */
  selectedTheme?: string[]
}
