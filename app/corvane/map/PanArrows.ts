import Control from 'toolkit/Control'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'

const panFraction = 0.75
const sides = [
  ['up', 'panUp', 0, -panFraction],
  ['right', 'panRight', panFraction, 0],
  ['down', 'panDown', 0, panFraction],
  ['left', 'panLeft', -panFraction, 0],
] as const

/** Four buttons at the map's edges that pan the map. */
export default class PanArrows extends Control {
  constructor(map: CorvaneMap) {
    super({ template: '<div class="corvane-pan-arrows"></div>' })
    for (const [side, textKey, right, down] of sides) {
      const button = document.createElement('button')
      button.type = 'button'
      button.className = `corvane-pan-${side}`
      button.title = button.ariaLabel = jsapi.map[textKey]
      this.listen(button, 'click', () => void map.panBy(right, down))
      this.domNode.append(button)
    }
    this.placeAt(map.root)
  }
}
