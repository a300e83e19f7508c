import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import findLayersOnMap from './findLayersOnMap'
import { isCertainMatch, type LayerNames } from './findStoredLayers'

/**
 * The map's layers that editing tools were set up for. If only a URL is stored, this is the lowest layer with that URL.
 */
export default function findEditedLayers(
  entries: { featureLayer: LayerNames }[],
  map: CorvaneMap,
): (FeatureLayer | null | undefined)[] {
  const stored = entries.map(({ featureLayer }) => featureLayer)
  const layers = map.graphicsLayerIds
    .map((id) => map.getLayer(id) as FeatureLayer)
    .filter(({ type }) => type === 'Feature Layer')
  const { operationalLayers = [] } = map.itemInfo?.itemData ?? {}
  const describe = ({ id, url }: FeatureLayer) => ({
    id,
    url,
    title: operationalLayers.find((entry) => entry.id === id)?.title,
  })
  const found = findLayersOnMap(stored, layers, describe, map)
  return found.map((layer, index) =>
    layer && !isCertainMatch(stored[index]!, describe(layer)) ? undefined : layer,
  )
}
