import type FeatureLayer from '../layers/FeatureLayer'
import { withoutQuery } from '../urlUtils'
import type { KeptWork } from './keepWork'

/** Work for a layer: it is only ever sent to one that the map has, never to an address from the browser's store. */
export interface LayerWork extends KeptWork {
  layer: { id: string }
}

export function addressOf({ url }: FeatureLayer): string {
  return withoutQuery(url)
}

export function isFor(layer: FeatureLayer, { layer: { id }, address }: LayerWork): boolean {
  return layer.id === id && addressOf(layer) === address
}
