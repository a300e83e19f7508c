import type Layer from './layer'

/** Resolves with the layer once it has loaded its description, and rejects if that fails. */
export default function whenLoaded<T extends Layer>(layer: T): Promise<T> {
  if (layer.loaded) return Promise.resolve(layer)
  if (layer.loadError) return Promise.reject(layer.loadError)
  return new Promise((resolve, reject) => {
    layer.once('load', () => resolve(layer))
    layer.once('error', ({ error }) => reject(error))
  })
}
