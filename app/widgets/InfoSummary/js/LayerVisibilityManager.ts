import type Layer from 'corvane/layers/layer'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import layersAsFound from 'kesto/utils/layersAsFound'
import type { Entry } from './Entry'
import type { Source } from './findSource'

interface Options {
  configLayerList: Entry[]
}

/** Shows the panel's layers while it is open, and leaves all that it changed as it found it. */
export default class LayerVisibilityManager {
  #layers = new Map<Layer, boolean>()
  #sublayers = new Map<OrluneDynamicMapServiceLayer, Map<number, boolean>>()

  constructor({ configLayerList }: Options) {
    // A layer may have two lines: one that wants it as it is shows it beside its clusters.
    for (const { cluster, source } of configLayerList) if (cluster) this.show(source, false)
    for (const { cluster, source } of configLayerList) {
      if (cluster) cluster.setVisibility(true)
      else this.show(source, true)
    }
  }

  show(source: Source, visible: boolean): void {
    const { layer } = source
    if (source.type === 'Sublayer') this.showSublayer(source.layer, source.subLayerId, visible)
    // A service has other sublayers than those that are hidden here.
    if (source.type !== 'Sublayer' || visible) this.showLayer(layer, visible)
  }

  private showLayer(layer: Layer, visible: boolean): void {
    if (layer.visible === visible) return
    if (!this.#layers.has(layer)) this.#layers.set(layer, layersAsFound.keep(layer.id, layer.visible))
    layer.setVisibility(visible)
  }

  private showSublayer(layer: OrluneDynamicMapServiceLayer, id: number, visible: boolean): void {
    const isShown = layer.visibleLayers.includes(id)
    if (isShown === visible) return
    const found = this.#sublayers.get(layer) ?? new Map<number, boolean>()
    this.#sublayers.set(layer, found)
    if (!found.has(id)) found.set(id, layersAsFound.keep(`${layer.id}_${id}`, isShown))
    setShown(layer, new Map([[id, visible]]))
  }

  /** What the user has switched elsewhere meanwhile stays so. */
  resetLayerVisibility(): void {
    for (const [layer, visible] of this.#layers) {
      layer.setVisibility(visible)
      layersAsFound.forget(layer.id)
    }
    for (const [layer, found] of this.#sublayers) {
      setShown(layer, found)
      for (const id of found.keys()) layersAsFound.forget(`${layer.id}_${id}`)
    }
    this.#layers.clear()
    this.#sublayers.clear()
  }
}

/** Whether the map shows it, as far as its own switch goes. */
export function isShown(source: Source): boolean {
  const { layer } = source
  return (
    layer.visible && (source.type !== 'Sublayer' || source.layer.visibleLayers.includes(source.subLayerId))
  )
}

function setShown(layer: OrluneDynamicMapServiceLayer, changes: Map<number, boolean>): void {
  const others = layer.visibleLayers.filter((id) => id >= 0 && !changes.has(id))
  const shown = [...changes].filter(([, visible]) => visible).map(([id]) => id)
  layer.setVisibleLayers([...others, ...shown].sort((a, b) => a - b))
}
