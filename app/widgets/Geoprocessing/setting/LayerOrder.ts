import SimpleTable from 'kesto/controls/SimpleTable'
import Control from 'toolkit/Control'
import type GPWidgetConfig from '../GPWidgetConfig'
import LayerOrderUtil from '../LayerOrderUtil'
import type texts from './nls/strings.json'

/** Sets the order of the layers that the widget adds to the map, from top to bottom. */
export default class LayerOrder extends Control {
  config: GPWidgetConfig = {}
  #table: SimpleTable<string>

  constructor(nls: typeof texts) {
    super({ baseClass: 'kesto-widget-setting-gp-layer-order' })
    this.#table = this.own(
      new SimpleTable<string>({
        selectable: false,
        fields: [
          { name: 'layerName', title: nls.layer, type: 'text' },
          { name: 'actions', title: nls.action, type: 'actions', width: 100, actions: ['up', 'down'] },
        ],
        toRow: (layerName) => ({ layerName }),
      }),
    ).placeAt(this)
    this.#table.startup()
  }

  setConfig(config: GPWidgetConfig): void {
    this.config = config
    const orderable = new LayerOrderUtil(config).getCandidateParamNames(true)
    this.#table.setValue(config.layerOrder?.filter((name) => orderable.includes(name)))
  }

  /** Stores the new order. Names that aren't in the table keep their positions. */
  acceptValue(): void {
    const names = this.#table.getValue()
    const orderable = new Set(names)
    const { config } = this
    config.layerOrder = config.layerOrder?.map((name) => (orderable.has(name) ? names.shift()! : name))
  }
}
