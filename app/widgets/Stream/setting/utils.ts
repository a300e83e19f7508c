import type StreamLayer from 'corvane/layers/StreamLayer'
import type CorvaneMap from 'corvane/map'
import findLayersOnMap from 'kesto/findLayersOnMap'
import isStreamLayer from '../isStreamLayer'
import type { StreamLayerEntry } from '../StreamConfig'

/** The map's stream layers, from top to bottom. */
export function getStreamLayers(map: CorvaneMap): StreamLayer[] {
  return map.graphicsLayerIds
    .map((id) => map.getLayer(id))
    .filter(isStreamLayer)
    .reverse()
}

/** Finds each entry's layer. Null means that its service doesn't respond, and undefined that it isn't on the map. */
export function findStreamLayers(map: CorvaneMap, entries: StreamLayerEntry[]) {
  const stored = entries.map(({ layerId: id, title, url }) => ({ id, title, url }))
  return findLayersOnMap(stored, getStreamLayers(map), ({ id, title, url }) => ({ id, title, url }), map)
}

/** The name of the service in its URL. */
export function getStreamLayerName(url: string): string {
  return /\/([^/]+)\/StreamServer/i.exec(url)?.[1] ?? ''
}
