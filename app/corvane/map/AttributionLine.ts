import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import type CorvaneMap from '../map'

/** Credits the sources of the data that the map shows. */
export default class AttributionLine extends Control {
  constructor(private map: CorvaneMap) {
    super({ template: '<div class="corvane-attribution corvaneControlsBR"></div>' })
    this.placeAt(map.root)
    for (const type of ['layer-add', 'layer-remove', 'layer-suspend', 'layer-resume'] as const)
      this.own(map.on(type, () => this.#update()))
  }

  #update(): void {
    const layers = this.map.layers.filter((layer) => !layer.suspended)
    // Services may include links in their attribution. Show only the text, and each source only once.
    const sources = layers.flatMap((layer) => stripHTML(layer.copyright).split(/\s*[;|]\s*/))
    const attribution = [...new Set(sources.map((source) => source.trim()))].filter(Boolean).join('; ')
    this.domNode.textContent = attribution
    this.domNode.title = attribution
  }
}
