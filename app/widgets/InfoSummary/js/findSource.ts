import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type { FeatureCollectionJSON } from 'corvane/layers/features/description'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import type StreamLayer from 'corvane/layers/StreamLayer'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { CollectionEntry } from 'kesto/LayerInfos/records'
import { isOf } from 'kesto/utils/copying'
import type { LayerRecord } from '../InfoSummaryConfig'

/** What a configured layer is on the map. */
export type Source =
  | { type: 'Feature Layer'; layer: FeatureLayer; url: string }
  | { type: 'Sublayer'; layer: OrluneDynamicMapServiceLayer; subLayerId: number; url: string }
  | { type: 'Feature Collection'; layer: FeatureLayer; part: CollectionPart }
  | { type: 'StreamLayer'; layer: StreamLayer }

/** A layer of a collection, as the web map or the portal's item holds it. */
export interface CollectionPart {
  /** Its place in the collection. */
  index: number
  record: FeatureCollectionJSON
  itemId?: string
}

/** Finds a configured layer; none where the map lacks it, perhaps only for now. */
export default function findSource(model: LayerInfos, record: LayerRecord): Source | null {
  const { id, parentLayerID, itemId } = record
  const { map } = model
  for (const entry of model._operLayers) {
    if (entry.id !== id && entry.id !== parentLayerID) continue
    const parts = entry.featureCollection?.layers as (CollectionEntry & FeatureCollectionJSON)[] | undefined
    if (parts) {
      const index = entry.id === id ? 0 : parts.findIndex((part) => part.id === id)
      const part = parts[index]
      const layer = map.getLayer(part?.layerObject?.id ?? '')
      if (!part || !isFeatures(layer)) continue
      const item = itemId ?? entry.itemId
      return { type: 'Feature Collection', layer, part: { index, record: part, itemId: item } }
    }
    const layer = map.getLayer(entry.id ?? '')
    const info = model.getLayerInfoById(id)
    if (!layer?.loaded || !info) continue
    const service = info.originOperLayer.mapService
    const url = info.getUrl() ?? ''
    if (service && isDynamic(layer)) return { type: 'Sublayer', layer, subLayerId: service.subId, url }
    if (isStream(layer)) return { type: 'StreamLayer', layer }
    if (isFeatures(layer)) return { type: 'Feature Layer', layer, url }
  }
  return null
}

const isDynamic = isOf<OrluneDynamicMapServiceLayer>('corvane.layers.OrluneDynamicMapServiceLayer')
const isStream = isOf<StreamLayer>('corvane.layers.StreamLayer')
const isFeatures = isOf<FeatureLayer>('corvane.layers.FeatureLayer')

/** The clause that a layer is filtered by on the map. */
export function conditionOf(source: Source): string | null {
  if (source.type !== 'Sublayer') return source.layer.getDefinitionExpression() || null
  const definitions = source.layer.layerDefinitions as Record<number, string> | null
  return definitions?.[source.subLayerId] || null
}
