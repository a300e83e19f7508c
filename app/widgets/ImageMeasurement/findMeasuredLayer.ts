import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry } from 'corvane/orlune/webMap/WebMap'
import findStoredLayers from 'kesto/findStoredLayers'

/** The layer, as stored in the configuration. */
export interface MeasuredLayer {
  layerTitle?: string
  layerId?: string
  layerUrl?: string | null
}

/**
 * Finds the configured layer in the web map. If only a title is stored, it's the last layer with exactly that title.
 */
export default function findMeasuredLayer(
  { itemInfo }: CorvaneMap,
  { layerTitle: title, layerId: id, layerUrl: url }: MeasuredLayer = {},
): OperationalLayerEntry | undefined {
  const layers = itemInfo?.itemData?.operationalLayers ?? []
  if (!id) return layers.findLast((layer) => layer.title === title)
  return findStoredLayers([{ id, title, url }], layers, (layer) => layer)[0]
}
