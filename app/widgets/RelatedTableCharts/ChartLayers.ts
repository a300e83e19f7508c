import type Layer from 'corvane/layers/layer'
import OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import type CorvaneMap from 'corvane/map'
import { isSameAddress } from 'kesto/places/layerDetails'
import layersAsFound from 'kesto/utils/layersAsFound'

/** Shows on the map the layer of the chart that is looked at, and gives all layers back as they were. */
export default class ChartLayers {
  /** What undoes each change, by layer and sublayer. */
  #undo = new Map<string, () => void>()

  constructor(
    private map: CorvaneMap,
    private urls: string[],
  ) {}

  showOnly(url: string | undefined): void {
    for (const other of this.urls) this.show(other, isSameAddress(other, url))
  }

  restore(): void {
    for (const [id, undo] of this.#undo) {
      undo()
      layersAsFound.forget(id)
    }
    this.#undo.clear()
  }

  private show(url: string, isShown: boolean): void {
    const { map } = this
    const id = Number(/(\d+)\/*$/.exec(url)?.[1])
    for (const layer of [...map.layerIds, ...map.graphicsLayerIds].map((name) => map.getLayer(name)!)) {
      if (isSameAddress(layer.url, url)) this.change(layer, '', layer.visible, isShown, showLayer)
      else if (layer instanceof OrluneDynamicMapServiceLayer && isSameAddress(`${layer.url}/${id}`, url))
        this.change(layer, String(id), layer.visibleLayers.includes(id), isShown, showSublayer(id))
    }
  }

  private change<L extends Layer>(
    layer: L,
    part: string,
    wasShown: boolean,
    isShown: boolean,
    set: (layer: L, isShown: boolean) => void,
  ): void {
    if (wasShown === isShown) return
    const id = part ? `${layer.id}_${part}` : layer.id
    if (!this.#undo.has(id)) {
      const asFound = layersAsFound.keep(id, wasShown)
      this.#undo.set(id, () => set(layer, asFound))
    }
    set(layer, isShown)
  }
}

function showLayer(layer: Layer, isShown: boolean): void {
  layer.setVisibility(isShown)
}

/** A list without any layer would show the service's usual ones. */
function showSublayer(id: number) {
  return (layer: OrluneDynamicMapServiceLayer, isShown: boolean): void => {
    const others = layer.visibleLayers.filter((other) => other >= 0 && other !== id)
    const shown = isShown ? [...others, id] : others
    layer.setVisibleLayers(shown.length ? shown : [-1])
  }
}
