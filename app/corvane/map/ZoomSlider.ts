import Control from 'toolkit/Control'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'

const template = `
<div class="corvane-zoom-slider">
  <button type="button" data-attach-point="zoomInButton" title="\${zoomIn}" aria-label="\${zoomIn}">+</button>
  <button type="button" data-attach-point="zoomOutButton" title="\${zoomOut}" aria-label="\${zoomOut}">−</button>
</div>`

/** The map's zoom buttons. */
export default class ZoomSlider extends Control {
  #zoomInButton = this.attached<HTMLButtonElement>('zoomInButton')
  #zoomOutButton = this.attached<HTMLButtonElement>('zoomOutButton')

  constructor(private map: CorvaneMap) {
    super({ template, texts: jsapi.map })
    this.placeAt(map.root)
    this.listen(this.#zoomInButton, 'click', () => void map.zoomBy(1))
    this.listen(this.#zoomOutButton, 'click', () => void map.zoomBy(-1))
    this.own(map.on('load', () => this.#update()))
    this.own(map.on('zoom-end', () => this.#update()))
  }

  #update(): void {
    const { map } = this
    const level = map.getLevel()
    this.#zoomInButton.disabled = level >= 0 && level === map.getMaxZoom()
    this.#zoomOutButton.disabled = level >= 0 && level === map.getMinZoom()
  }
}
