import type ChartData from '../ChartData'
import { getThemeColors } from '../chartThemes'
import { type ChartConfig, noField } from '../RelatedTableChartsConfig'

/** A chart's settings with sample values, for the preview. */
export default function createPreviewData(chartConfig: ChartConfig): {
  chartConfig: ChartConfig
  chartData: ChartData
} {
  const { chartType, dataSeriesField, labelField } = chartConfig
  const label = labelField === noField ? ' ' : labelField
  const isPie = chartType === 'PieChart'
  const values = isPie ? [65, 35] : [65, 35, 40, 55, 50]
  const names = isPie ? [`{${dataSeriesField} %}`, `{${label}}`] : []
  const points = values.map((y, index) => ({ y, text: names[index] ?? '' }))
  return {
    chartConfig: { ...chartConfig, labelField: label },
    chartData: {
      chartSeries: points.map((point) => ({ ...point, tooltip: '' })),
      chartLabels: points.map((point, index) => ({ ...point, value: index + 1 })),
      selectedTheme: getThemeColors('GreySkies'),
      ...(!isPie && { fill: '#7989a0' }),
    },
  }
}
