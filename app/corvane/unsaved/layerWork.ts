import type FeatureLayer from '../layers/FeatureLayer'
import { withoutQuery } from '../urlUtils'
import type { UnsavedWork } from './trackWork'

/** Work for a layer. It is only sent to a layer that the map has, never to a URL from the browser's storage. */
export interface LayerWork extends UnsavedWork {
  layer: { id: string }
}

export function serviceUrlOf({ url }: FeatureLayer): string {
  return withoutQuery(url)
}

export function isForLayer(layer: FeatureLayer, { layer: { id }, address }: LayerWork): boolean {
  return layer.id === id && serviceUrlOf(layer) === address
}
