export type ChartKind = 'column' | 'bar' | 'line' | 'pie'

export interface Series {
  name: string
  /** One for each category; what is no number isn't drawn. */
  values: (number | null)[]
}

export interface Axis {
  /** False takes its labels and lines away. */
  shown?: boolean
  title?: string
  /** False leaves its line and its title alone. */
  hasLabels?: boolean
}

/** What a chart shows. All texts are plain ones. */
export interface ChartData {
  kind: ChartKind
  /** Its name for screen readers. */
  label: string
  categories: string[]
  /** A pie shows the first. */
  series: Series[]
  /** One for all, two to pass from one to the other, or more to take in turn: for the series, or a pie's slices. */
  colors?: string[]
  /** Of single categories, such as they have on the map; the others take the series' own. */
  categoryColors?: (string | null | undefined)[]
  /** What is said of a value that is pointed at, line by line. */
  describe?: (point: ChartPoint) => string[]
  categoryAxis?: Axis
  valueAxis?: Axis
  /** Whether the value axis begins at zero whatever the values; without it, all but lines do. */
  fromZero?: boolean
  /** Pixels of the thinnest and the thickest bar. */
  barSizes?: [least: number, most: number]
  /** Characters after which the name of a category is cut. */
  longestLabel?: number
  /** Pixels that each category needs: where there is less room, the chart scrolls. Without it all are squeezed in. */
  categoryRoom?: number
  /** False leaves a pie without texts; a list has them in the place of the categories' names. */
  sliceLabels?: boolean | string[]
  /** Pixels, from the room that there is. */
  radius?: (width: number, height: number) => number
  /** Where a pie's first slice begins, in degrees clockwise from the top. */
  startAngle?: number
}

/** A value by the places of its category and its series. */
export interface ChartPoint {
  category: number
  series: number
}
