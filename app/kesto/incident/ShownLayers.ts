import type LayerInfo from '../LayerInfos/LayerInfo'
import layersAsFound from '../utils/layersAsFound'

/** Layers that can be seen as long as a tab tells of them. */
export default class ShownLayers {
  #changed = new Map<LayerInfo, boolean>()

  /** With all that they stand in. */
  show(infos: LayerInfo[]): void {
    for (const info of infos)
      for (let part: LayerInfo | null = info; part; part = part.parentLayerInfo)
        if (!part.isVisible()) {
          this.#changed.set(part, layersAsFound.keep(part.id, false))
          part.setTopLayerVisible(true)
        }
  }

  restore(): void {
    for (const [info, wasVisible] of this.#changed) {
      info.setTopLayerVisible(wasVisible)
      layersAsFound.forget(info.id)
    }
    this.#changed.clear()
  }
}
