export type ChartKind = 'column' | 'bar' | 'line' | 'pie'

export interface Series {
  name: string
  /** One for each category. Missing values aren't drawn. */
  values: (number | null)[]
}

export interface Axis {
  /** False hides the labels and lines. */
  shown?: boolean
  title?: string
  /** False hides only the labels, not the line and the title. */
  hasLabels?: boolean
}

/** What a chart shows. All texts are plain text. */
export interface ChartData {
  kind: ChartKind
  /** The chart's name for screen readers. */
  label: string
  categories: string[]
  /** A pie shows only the first one. */
  series: Series[]
  /**
   * One color for all, two to interpolate between, or a longer list that repeats. They are for the series, or for the
   * slices of a pie.
   */
  colors?: string[]
  /** The colors of single categories, such as those on the map. The others use the color of the series. */
  categoryColors?: (string | null | undefined)[]
  /** The lines of a value's tooltip. */
  formatTooltip?: (point: ChartPoint) => string[]
  categoryAxis?: Axis
  valueAxis?: Axis
  /** Whether the value axis always includes zero. By default, it does, except for lines. */
  fromZero?: boolean
  /** The minimum and maximum width of a bar in pixels. */
  barSizes?: [min: number, max: number]
  /** The number of characters after which the name of a category is cut off. */
  maxLabelLength?: number
  /**
   * The pixels that each category needs. If there is less space, the chart scrolls. By default, all categories are
   * drawn closer together.
   */
  categorySize?: number
  /** False hides the labels of a pie. A list replaces the names of the categories. */
  sliceLabels?: boolean | string[]
  /** The radius of a pie in pixels, for the available width and height. */
  radius?: (width: number, height: number) => number
  /** Where the first slice of a pie starts, in degrees clockwise from the top. */
  startAngle?: number
}

/** Identifies a value by the indexes of its category and its series. */
export interface ChartPoint {
  category: number
  series: number
}
