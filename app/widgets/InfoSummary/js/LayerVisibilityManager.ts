import LayerVisibilityOverrides from 'kesto/utils/LayerVisibilityOverrides'
import type { Entry } from './Entry'
import type { Source } from './findSource'

interface Options {
  configLayerList: Entry[]
}

/** Shows the panel's layers while it is open, and then restores everything that it changed. */
export default class LayerVisibilityManager {
  #visibilityOverrides = new LayerVisibilityOverrides()

  constructor({ configLayerList }: Options) {
    // A layer can be listed twice, with and without clusters. So first hide all layers that have clusters, and then
    // show those that are listed without them.
    for (const { cluster, source } of configLayerList) if (cluster) this.show(source, false)
    for (const { cluster, source } of configLayerList) {
      if (cluster) cluster.setVisibility(true)
      else this.show(source, true)
    }
  }

  show({ info }: Source, visible: boolean): void {
    // Hide only this sublayer, because its service has others.
    if (visible) this.#visibilityOverrides.show([info])
    else this.#visibilityOverrides.set(info, false)
  }

  resetLayerVisibility(): void {
    this.#visibilityOverrides.restore()
  }
}
