import type CorvaneMap from 'corvane/map'
import { asOnMap } from 'kesto/places/layerDetails'
import type { ChartEntry } from './RelatedTableChartsConfig'

/** The charts, with what the web map says of their layers now. */
export default function chartsOnMap(map: CorvaneMap, charts: ChartEntry[], find = asOnMap): ChartEntry[] {
  const stored = charts.map(({ layerDetails }) => layerDetails.polygonLayerInfo)
  return find(map, stored).map((polygonLayerInfo, index) => {
    const { layerDetails, ...chart } = charts[index]!
    const { relatedLayerInfo: table } = layerDetails
    const { baseURL } = polygonLayerInfo
    // A table moves with its service.
    const isMoved = table.baseURL === stored[index]!.baseURL && table.baseURL !== baseURL
    const relatedLayerInfo = isMoved ? { ...table, baseURL, url: `${baseURL}${table.layerId}` } : table
    return { ...chart, layerDetails: { ...layerDetails, polygonLayerInfo, relatedLayerInfo } }
  })
}
