import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Layer from '../layers/layer'
import type MapHooks from './MapHooks'

/** The map is updating from when the first layer starts until the last one has finished. */
export default class UpdateWatch {
  #busy = new Set<Layer>()

  constructor(private map: MapHooks) {}

  get isBusy(): boolean {
    return this.#busy.size > 0
  }

  follow(layer: Layer): Handle {
    return handles(
      layer.on('update-start', () => {
        this.#busy.add(layer)
        if (this.#busy.size === 1) this.map.onUpdateStart()
      }),
      layer.on('update-end', (event) => this.#ended(layer, event?.error)),
      layer.on('suspend', () => this.#ended(layer)),
      { remove: () => this.#ended(layer) },
    )
  }

  #ended(layer: Layer, error?: Error): void {
    if (this.#busy.delete(layer) && !this.#busy.size) this.map.onUpdateEnd(error)
  }
}
