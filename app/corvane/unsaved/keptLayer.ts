import type FeatureLayer from '../layers/FeatureLayer'
import { withoutQuery } from '../urlUtils'
import type { KeptWork } from './keepWork'

/** Work for a layer. It is only sent to a layer that the map has, never to a URL from the browser's storage. */
export interface LayerWork extends KeptWork {
  layer: { id: string }
}

export function addressOf({ url }: FeatureLayer): string {
  return withoutQuery(url)
}

export function isFor(layer: FeatureLayer, { layer: { id }, address }: LayerWork): boolean {
  return layer.id === id && addressOf(layer) === address
}
