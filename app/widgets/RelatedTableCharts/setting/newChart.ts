import { type ChartEntry, colorTypes, type LayerDetails, noField } from '../RelatedTableChartsConfig'
import { isNumeric } from './fields'

/** What a chart begins with. */
export const defaultColor = '#3b82c4'

export default function newChart(layerDetails: LayerDetails): ChartEntry {
  const { polygonLayerInfo, relatedLayerInfo } = layerDetails
  return {
    layerDetails,
    chartConfig: {
      sectionTitle: polygonLayerInfo.title ?? '',
      chartTitle: '',
      description: '',
      chartType: 'BarChart',
      dataSeriesField: relatedLayerInfo.fields?.find(isNumeric)?.name ?? '',
      labelField: noField,
      chartColor: { colorType: colorTypes.singleColor, colorInfo: defaultColor },
      labelXAxis: '',
      labelYAxis: '',
    },
  }
}
