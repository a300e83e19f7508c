import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Layer from '../layers/layer'
import type MapHooks from './MapHooks'

/** The map is updating from when the first layer starts until the last one has finished. */
export default class UpdateTracker {
  #updatingLayers = new Set<Layer>()

  constructor(private map: MapHooks) {}

  get isBusy(): boolean {
    return this.#updatingLayers.size > 0
  }

  track(layer: Layer): Handle {
    return handles(
      layer.on('update-start', () => {
        this.#updatingLayers.add(layer)
        if (this.#updatingLayers.size === 1) this.map.onUpdateStart()
      }),
      layer.on('update-end', (event) => this.#finish(layer, event?.error)),
      layer.on('suspend', () => this.#finish(layer)),
      { remove: () => this.#finish(layer) },
    )
  }

  #finish(layer: Layer, error?: Error): void {
    if (this.#updatingLayers.delete(layer) && !this.#updatingLayers.size) this.map.onUpdateEnd(error)
  }
}
