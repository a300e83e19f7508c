import Legend from 'corvane/controls/Legend'
import type CorvaneMap from 'corvane/map'
import make from 'toolkit/make'
import outsideLegend from './outsideLegend'

/** A legend for printing. It queries services right away, because browsers don't wait for them when they print. */
export default class PrintedLegend extends Legend {
  constructor(map: CorvaneMap) {
    super({ map, autoUpdate: false }, make('div'))
    this.hideLayersInLegend = outsideLegend.sublayers(map)
    this.own(map.on('layer-add', () => this.refresh()))
    this.startup()
  }

  /** The legend for what the map shows now. */
  draw(): HTMLElement {
    this.startup()
    const copy = this.domNode.cloneNode(true) as HTMLElement
    const ids = outsideLegend.layers(this.map!).map((id) => `${this.id}_${id}`)
    for (const part of [...copy.children]) if (ids.includes(part.id)) part.remove()
    return copy
  }
}
