import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type DescribedLayer from 'corvane/layers/features/DescribedLayer'
import type { FeatureCollectionJSON } from 'corvane/layers/features/description'
import { sublayerOf } from 'corvane/layers/features/sublayerFeatures'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import type StreamLayer from 'corvane/layers/StreamLayer'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { CollectionEntry } from 'kesto/LayerInfos/records'
import type { LayerRecord } from '../InfoSummaryConfig'

/** What a configured layer is on the map, and in its model; `described` knows its features. */
export type Source = { info: LayerInfo; described: DescribedLayer } & (
  | { type: 'Feature Layer'; layer: FeatureLayer; url: string }
  | { type: 'Sublayer'; layer: OrluneDynamicMapServiceLayer; subLayerId: number; url: string }
  | { type: 'Feature Collection'; layer: FeatureLayer; part: CollectionPart }
  | { type: 'StreamLayer'; layer: StreamLayer }
)

/** A layer of a collection, as the web map or the portal's item holds it. */
export interface CollectionPart {
  /** Its place in the collection. */
  index: number
  record: FeatureCollectionJSON
  itemId?: string
}

/** Finds the configured layers; undefined where the map lacks one, null where it is silent or can't be listed. */
export function findSources(model: LayerInfos, records: LayerRecord[]): (Source | null | undefined)[] {
  const found = model.findAllStored(records.map(({ id, layer: title, url }) => ({ id, title, url })))
  return records.map((record, index) => found[index] && sourceOf(model, record, found[index]))
}

/** The same for a single one. */
export default function findSource(model: LayerInfos, record: LayerRecord): Source | null {
  return findSources(model, [record])[0] ?? null
}

function sourceOf(model: LayerInfos, { itemId }: LayerRecord, found: LayerInfo): Source | null {
  // A collection stands for its first layer, which lies lowest.
  const info = found.originOperLayer.featureCollection ? found.newSubLayers.at(-1) : found
  if (!info) return null
  const url = info.getUrl() ?? ''
  const { mapService } = info.originOperLayer
  if (mapService) {
    const { service: layer, isDynamic } = mapService.layerInfo
    const { subId: subLayerId } = mapService
    const described = sublayerOf(layer, subLayerId)
    return isDynamic ? { type: 'Sublayer', layer, subLayerId, url, info, described } : null
  }
  const layer = info.layerObject as StreamLayer | FeatureLayer
  if (!layer.hasRecords) return null
  if (layer.kind === 'stream')
    return { type: 'StreamLayer', layer: layer as StreamLayer, info, described: layer }
  const features = { layer: layer as FeatureLayer, info, described: layer }
  const part = partOf(model, layer.id)
  if (part)
    return { type: 'Feature Collection', ...features, part: { ...part, itemId: itemId ?? part.itemId } }
  return layer.kind === 'single' && !info.parentLayerInfo ? { type: 'Feature Layer', ...features, url } : null
}

function partOf(model: LayerInfos, layerId: string): CollectionPart | undefined {
  for (const { featureCollection, itemId } of model._operLayers) {
    const parts = (featureCollection?.layers ?? []) as (CollectionEntry & FeatureCollectionJSON)[]
    const index = parts.findIndex(({ layerObject }) => layerObject?.id === layerId)
    if (index >= 0) return { index, record: parts[index]!, itemId }
  }
  return undefined
}
