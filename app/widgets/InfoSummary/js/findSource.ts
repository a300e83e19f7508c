import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type DescribedLayer from 'corvane/layers/features/DescribedLayer'
import type { FeatureCollectionJSON } from 'corvane/layers/features/description'
import { getSublayer } from 'corvane/layers/features/querySublayers'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import type StreamLayer from 'corvane/layers/StreamLayer'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { CollectionEntry } from 'kesto/LayerInfos/records'
import type { LayerRecord } from '../InfoSummaryConfig'

/** A configured layer, as found on the map and in the layer model. Its features are queried with `queryTarget`. */
export type Source = { info: LayerInfo; queryTarget: DescribedLayer } & (
  | { type: 'Feature Layer'; layer: FeatureLayer; url: string }
  | { type: 'Sublayer'; layer: OrluneDynamicMapServiceLayer; subLayerId: number; url: string }
  | { type: 'Feature Collection'; layer: FeatureLayer; part: CollectionPart }
  | { type: 'StreamLayer'; layer: StreamLayer }
)

/** A layer of a feature collection, as it is in the web map or the portal item. */
export interface CollectionPart {
  /** The layer's index in the collection. */
  index: number
  record: FeatureCollectionJSON
  itemId?: string
}

/**
 * Finds the configured layers. A layer is undefined if the map doesn't have it, and null if its service doesn't respond
 * or it can't be listed.
 */
export function findSources(model: LayerInfos, records: LayerRecord[]): (Source | null | undefined)[] {
  const layers = model.findAllStored(records.map(({ id, layer: title, url }) => ({ id, title, url })))
  return records.map((record, index) => layers[index] && createSource(model, record, layers[index]))
}

/** Like `findSources`, but for a single layer. */
export default function findSource(model: LayerInfos, record: LayerRecord): Source | null {
  return findSources(model, [record])[0] ?? null
}

function createSource(model: LayerInfos, { itemId }: LayerRecord, found: LayerInfo): Source | null {
  // A collection is represented by its first layer, which is the lowest.
  const info = found.originOperLayer.featureCollection ? found.newSubLayers.at(-1) : found
  if (!info) return null
  const url = info.getUrl() ?? ''
  const { mapService } = info.originOperLayer
  if (mapService) {
    const { service: layer, isDynamic } = mapService.layerInfo
    const { subId: subLayerId } = mapService
    const queryTarget = getSublayer(layer, subLayerId)
    return isDynamic ? { type: 'Sublayer', layer, subLayerId, url, info, queryTarget } : null
  }
  const layer = info.layerObject as StreamLayer | FeatureLayer
  if (!layer.hasRecords) return null
  if (layer.kind === 'stream')
    return { type: 'StreamLayer', layer: layer as StreamLayer, info, queryTarget: layer }
  const common = { layer: layer as FeatureLayer, info, queryTarget: layer }
  const part = findPart(model, layer.id)
  if (part) return { type: 'Feature Collection', ...common, part: { ...part, itemId: itemId ?? part.itemId } }
  return layer.kind === 'single' && !info.parentLayerInfo ? { type: 'Feature Layer', ...common, url } : null
}

function findPart(model: LayerInfos, layerId: string): CollectionPart | undefined {
  for (const { featureCollection, itemId } of model._operLayers) {
    const parts = (featureCollection?.layers ?? []) as (CollectionEntry & FeatureCollectionJSON)[]
    const index = parts.findIndex(({ layerObject }) => layerObject?.id === layerId)
    if (index >= 0) return { index, record: parts[index]!, itemId }
  }
  return undefined
}
