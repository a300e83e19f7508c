import type FeatureLayer from '../layers/FeatureLayer'
import { withoutQuery } from '../urlUtils'
import type { KeptWork } from './keepWork'

/** Work for a layer: it is only ever sent to one that the map has, never to an address from the browser's store. */
export interface LayerWork extends KeptWork {
  layer: { id: string; address: string }
}

/** Where work belongs, and who may go on with it. */
export function placeOf(layer: FeatureLayer): Pick<LayerWork, 'user' | 'layer'> {
  return {
    user: layer.credential?.userId ?? '',
    layer: { id: layer.id, address: withoutQuery(layer.url) },
  }
}

export function isFor(layer: FeatureLayer, work: LayerWork): boolean {
  const { user, layer: place } = placeOf(layer)
  return user === work.user && place.id === work.layer.id && place.address === work.layer.address
}
