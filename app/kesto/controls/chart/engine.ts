import {
  BarChart,
  type BarSeriesOption,
  LineChart,
  type LineSeriesOption,
  PieChart,
  type PieSeriesOption,
} from 'echarts/charts'
import { GridComponent, type GridComponentOption } from 'echarts/components'
import { type ComposeOption, type EChartsType, init, use } from 'echarts/core'
import { SVGRenderer } from 'echarts/renderers'

use([BarChart, LineChart, PieChart, GridComponent, SVGRenderer])

export type Engine = EChartsType
export type EngineOptions = ComposeOption<
  BarSeriesOption | LineSeriesOption | PieSeriesOption | GridComponentOption
>

/** The drawing library with the parts that our charts need; it comes with the first of them. */
export default function startEngine(element: HTMLElement): Engine {
  // Its size comes with the first drawing.
  return init(element, null, { renderer: 'svg', width: 1, height: 1 })
}
