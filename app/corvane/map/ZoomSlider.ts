import Control from 'toolkit/Control'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'

const template = `
<div class="corvane-zoom-slider">
  <button type="button" data-attach-point="closer" title="\${zoomIn}" aria-label="\${zoomIn}">+</button>
  <button type="button" data-attach-point="farther" title="\${zoomOut}" aria-label="\${zoomOut}">−</button>
</div>`

/** The map's zoom buttons. */
export default class ZoomSlider extends Control {
  #closer = this.attached<HTMLButtonElement>('closer')
  #farther = this.attached<HTMLButtonElement>('farther')

  constructor(private map: CorvaneMap) {
    super({ template, texts: jsapi.map })
    this.placeAt(map.root)
    this.listen(this.#closer, 'click', () => void map.zoomBy(1))
    this.listen(this.#farther, 'click', () => void map.zoomBy(-1))
    this.own(map.on('load', () => this.#update()))
    this.own(map.on('zoom-end', () => this.#update()))
  }

  #update(): void {
    const { map } = this
    const level = map.getLevel()
    this.#closer.disabled = level >= 0 && level === map.getMaxZoom()
    this.#farther.disabled = level >= 0 && level === map.getMinZoom()
  }
}
