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

/** The drawing library, with only the parts that our charts need. It loads with the first chart. */
export default function startEngine(element: HTMLElement): Engine {
  // The first drawing sets the real size.
  return init(element, null, { renderer: 'svg', width: 1, height: 1 })
}
