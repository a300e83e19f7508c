import type StreamLayer from 'corvane/layers/StreamLayer'
import type CorvaneMap from 'corvane/map'
import isStreamLayer from '../isStreamLayer'

/** The topmost first. */
export function getStreamLayers(map: CorvaneMap): StreamLayer[] {
  return map.graphicsLayerIds
    .map((id) => map.getLayer(id))
    .filter(isStreamLayer)
    .reverse()
}

/** What a service is called in its address. */
export function getStreamLayerName(url: string): string {
  return /\/([^/]+)\/StreamServer/i.exec(url)?.[1] ?? ''
}
