import ShownLayers from 'kesto/utils/ShownLayers'
import type { Entry } from './Entry'
import type { Source } from './findSource'

interface Options {
  configLayerList: Entry[]
}

/** Shows the panel's layers while it is open, and leaves all that it changed as it found it. */
export default class LayerVisibilityManager {
  #layers = new ShownLayers()

  constructor({ configLayerList }: Options) {
    // A layer may have two lines: one that wants it as it is shows it beside its clusters.
    for (const { cluster, source } of configLayerList) if (cluster) this.show(source, false)
    for (const { cluster, source } of configLayerList) {
      if (cluster) cluster.setVisibility(true)
      else this.show(source, true)
    }
  }

  show({ info }: Source, visible: boolean): void {
    // A service has other sublayers than those that are hidden here.
    if (visible) this.#layers.show([info])
    else this.#layers.set(info, false)
  }

  resetLayerVisibility(): void {
    this.#layers.restore()
  }
}
