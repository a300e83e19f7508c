import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import { type ChartConfig, colorTypes, type LayerDetails, noField } from './RelatedTableChartsConfig'

export const defaultColor = '#3b82c4'

const numericTypes = ['SmallInteger', 'Integer', 'Single', 'Double'].map((type) => `corvaneFieldType${type}`)

export function isNumeric({ type }: Pick<FieldJSON, 'type'>): boolean {
  return numericTypes.includes(type)
}

/** Completes a chart's settings with defaults for missing and empty ones. */
export default function completeChart(
  { polygonLayerInfo, relatedLayerInfo }: LayerDetails,
  config: Partial<ChartConfig> = {},
): ChartConfig {
  const configured = Object.entries(config).filter(([, value]) => value != null && value !== '')
  return {
    sectionTitle: polygonLayerInfo.title ?? '',
    chartTitle: '',
    description: '',
    chartType: 'BarChart',
    dataSeriesField: relatedLayerInfo.fields?.find(isNumeric)?.name ?? '',
    labelField: noField,
    chartColor: { colorType: colorTypes.singleColor, colorInfo: defaultColor },
    labelXAxis: '',
    labelYAxis: '',
    ...Object.fromEntries(configured),
  }
}
