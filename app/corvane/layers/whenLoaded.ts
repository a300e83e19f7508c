import type Layer from './layer'

/** A layer once it has read what it is; fails when it can't. */
export default function whenLoaded<T extends Layer>(layer: T): Promise<T> {
  if (layer.loaded) return Promise.resolve(layer)
  if (layer.loadError) return Promise.reject(layer.loadError)
  return new Promise((resolve, reject) => {
    layer.once('load', () => resolve(layer))
    layer.once('error', ({ error }) => reject(error))
  })
}
