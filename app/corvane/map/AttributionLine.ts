import Control from 'toolkit/Control'
import type CorvaneMap from '../map'

/** Names those whose data the map shows. */
export default class AttributionLine extends Control {
  constructor(private map: CorvaneMap) {
    super({ template: '<div class="corvane-attribution"></div>' })
    this.placeAt(map.root)
    for (const type of ['layer-add', 'layer-remove', 'layer-suspend', 'layer-resume'] as const)
      this.own(map.on(type, () => this.#update()))
  }

  #update(): void {
    const { map } = this
    const layers = [...map.layerIds, ...map.graphicsLayerIds].map((id) => map.getLayer(id))
    const texts = layers.map((layer) => (layer && !layer.suspended ? plainText(layer.copyright) : ''))
    const line = [...new Set(texts)].filter(Boolean).join(' | ')
    this.domNode.textContent = line
    this.domNode.title = line
  }
}

/** Services write links into their copyright text; the words alone are shown. */
function plainText(markup: string): string {
  return new DOMParser().parseFromString(markup, 'text/html').body.textContent.trim()
}
