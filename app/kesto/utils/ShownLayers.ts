import type LayerInfo from '../LayerInfos/LayerInfo'
import layersAsFound from './layersAsFound'

/** Layers that are shown or hidden only as long as a tool tells of them. */
export default class ShownLayers {
  #changed = new Map<LayerInfo, boolean>()

  /** With all that they stand in. */
  show(infos: LayerInfo[]): void {
    for (const info of infos)
      for (let part: LayerInfo | null = info; part; part = part.parentLayerInfo) this.set(part, true)
  }

  set(info: LayerInfo, isShown: boolean): void {
    if (info.isVisible() === isShown) return
    if (!this.#changed.has(info)) this.#changed.set(info, layersAsFound.keep(info.id, !isShown))
    info.setTopLayerVisible(isShown)
  }

  restore(): void {
    for (const [info, wasVisible] of this.#changed) {
      info.setTopLayerVisible(wasVisible)
      layersAsFound.forget(info.id)
    }
    this.#changed.clear()
  }
}
