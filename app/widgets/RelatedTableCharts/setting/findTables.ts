import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import type CorvaneMap from 'corvane/map'
import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import { getTableDetails, updateWithoutRenderer } from 'kesto/places/layerDetails'
import loadRelatedLayers from 'kesto/places/loadRelatedLayers'
import { getTypeByGeometryType } from 'kesto/utils/fields'
import { isNumeric } from '../defaults'
import type { LayerDetails, PolygonLayerInfo } from '../RelatedTableChartsConfig'

/** Finds a layer's related tables that have numeric fields to chart. */
export default async function findTables(
  map: CorvaneMap,
  url: string,
  signal: AbortSignal,
  layerInfo?: LayerInfo,
): Promise<LayerDetails[]> {
  const { baseURL, layer, related } = await loadRelatedLayers(url, signal)
  const polygonLayerInfo = toPolygonLayerInfo(map, url, baseURL, layer, layerInfo)
  return related.flatMap(({ relationShipId, name, layerId, description }) => {
    const fields = (description.fields ?? []) as unknown as FieldJSON[]
    if (!fields.some(isNumeric)) return []
    const info = { url: `${baseURL}${layerId}`, baseURL, relationShipId, layerId, fields }
    const [details] = updateWithoutRenderer(map, [info])
    const relatedLayerInfo = { title: name, ...details!, ...getTableDetails(map, baseURL, layerId) }
    return relatedLayerInfo.title ? [{ polygonLayerInfo, relatedLayerInfo }] : []
  })
}

function toPolygonLayerInfo(
  map: CorvaneMap,
  url: string,
  baseURL: string,
  layer: LayerDefinitionJSON,
  { id, title }: Partial<LayerInfo> = {},
): PolygonLayerInfo {
  const layerId = layer.id || url.slice(baseURL.length)
  const info: PolygonLayerInfo = {
    url,
    id,
    title,
    geometryType: getTypeByGeometryType(layer.geometryType ?? '') || '*',
    supportsDistinct: !!layer.advancedQueryCapabilities?.['supportsDistinct'],
    ...(layer.fields && { fields: layer.fields as unknown as FieldJSON[] }),
    layerId,
    baseURL,
  }
  return updateWithoutRenderer(map, [info])[0]!
}
