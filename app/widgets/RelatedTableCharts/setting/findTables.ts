import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import type CorvaneMap from 'corvane/map'
import request from 'corvane/request'
import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import { getTypeByGeometryType } from 'kesto/utils/fields'
import { layerDetails, tableDetails } from '../layerDetails'
import type { LayerDetails, PolygonLayerInfo } from '../RelatedTableChartsConfig'
import { isNumeric } from './fields'

/** A layer with each of its related tables that has numbers to chart. */
export default async function findTables(
  map: CorvaneMap,
  url: string,
  signal: AbortSignal,
): Promise<LayerDetails[]> {
  const baseURL = url.slice(0, url.lastIndexOf('/') + 1)
  const layer = await describe(url, signal)
  const polygonLayerInfo = toPolygonLayerInfo(map, url, baseURL, layer)
  const found = await Promise.all(
    (layer.relationships ?? []).map(async ({ id: relationShipId, name, relatedTableId }) => {
      const table = await describe(`${baseURL}${relatedTableId}`, signal).catch((error) => {
        if (!signal.aborted) console.warn(`The table of "${name}" can't be offered.`, error)
      })
      const fields = (table?.fields ?? []) as unknown as FieldJSON[]
      if (!fields.some(isNumeric)) return []
      const layerId = table?.id ?? relatedTableId
      const { renderer: _, ...details } = layerDetails(map, baseURL, layerId)
      const relatedLayerInfo = {
        ...{ url: `${baseURL}${layerId}`, baseURL, relationShipId, layerId, title: name, fields },
        ...details,
        ...tableDetails(map, baseURL, layerId),
      }
      return relatedLayerInfo.title ? [{ polygonLayerInfo, relatedLayerInfo }] : []
    }),
  )
  return found.flat()
}

function describe(url: string, signal: AbortSignal): Promise<LayerDefinitionJSON> {
  return request<LayerDefinitionJSON>({ url, content: { f: 'json' }, handleAs: 'json', signal })
}

function toPolygonLayerInfo(
  map: CorvaneMap,
  url: string,
  baseURL: string,
  layer: LayerDefinitionJSON,
): PolygonLayerInfo {
  const layerId = layer.id || url.slice(baseURL.length)
  // How the layer is drawn is the map's affair.
  const { renderer: _, ...details } = layerDetails(map, baseURL, layerId)
  return {
    url,
    geometryType: getTypeByGeometryType(layer.geometryType ?? '') || '*',
    supportsDistinct: !!layer.advancedQueryCapabilities?.['supportsDistinct'],
    ...(layer.fields && { fields: layer.fields as unknown as FieldJSON[] }),
    ...{ layerId, baseURL },
    ...details,
  }
}
