import type StreamLayer from 'corvane/layers/StreamLayer'
import type CorvaneMap from 'corvane/map'
import findLayersOnMap from 'kesto/findLayersOnMap'
import isStreamLayer from '../isStreamLayer'
import type { StreamLayerEntry } from '../StreamConfig'

/** The topmost first. */
export function getStreamLayers(map: CorvaneMap): StreamLayer[] {
  return map.graphicsLayerIds
    .map((id) => map.getLayer(id))
    .filter(isStreamLayer)
    .reverse()
}

/** The layers that entries are for; null for one whose service doesn't answer now. */
export function findStreamLayers(map: CorvaneMap, entries: StreamLayerEntry[]) {
  const stored = entries.map(({ layerId: id, title, url }) => ({ id, title, url }))
  return findLayersOnMap(stored, getStreamLayers(map), ({ id, title, url }) => ({ id, title, url }), map)
}

/** What a service is called in its address. */
export function getStreamLayerName(url: string): string {
  return /\/([^/]+)\/StreamServer/i.exec(url)?.[1] ?? ''
}
