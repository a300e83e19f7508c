import type CorvaneMap from 'corvane/map'
import { updateFromWebMap } from 'kesto/places/layerDetails'
import type { ChartEntry } from './RelatedTableChartsConfig'

/** Updates the charts with the web map's current settings for their layers. */
export default function updateChartLayers(
  map: CorvaneMap,
  charts: ChartEntry[],
  updateLayers = updateFromWebMap,
): ChartEntry[] {
  const stored = charts.map(({ layerDetails }) => layerDetails.polygonLayerInfo)
  return updateLayers(map, stored).map((polygonLayerInfo, index) => {
    const { layerDetails, ...chart } = charts[index]!
    const { relatedLayerInfo: table } = layerDetails
    const { baseURL } = polygonLayerInfo
    // If the service has moved, its table has moved, too.
    const isMoved = table.baseURL === stored[index]!.baseURL && table.baseURL !== baseURL
    const relatedLayerInfo = isMoved ? { ...table, baseURL, url: `${baseURL}${table.layerId}` } : table
    return { ...chart, layerDetails: { ...layerDetails, polygonLayerInfo, relatedLayerInfo } }
  })
}
