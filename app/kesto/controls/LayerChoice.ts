import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import type LayerInfo from '../LayerInfos/LayerInfo'
import LayerInfos from '../LayerInfos/LayerInfos'
import layersOutOfReach from '../layersOutOfReach'

export interface LayerChoiceOptions {
  map: CorvaneMap
  /** The layers to choose from; without it, all that the map lists by themselves, hidden ones too. */
  layersOf?: (infos: LayerInfos) => LayerInfo[] | Promise<LayerInfo[]>
  /** The text of a first line that stands for no layer. */
  none?: string
  /** The name for screen readers, where no label of the page names the list. */
  label?: string
}

const template =
  '<div class="kesto-layer-choice"><select class="kesto-input" data-attach-point="selectNode"></select></div>'

/**
 * A list of the map's layers, of which one is chosen by its id. Until they are there, and when they can't be
 * had, the value is the one that was set.
 */
export default class LayerChoice extends Control<{ change: { value: string | undefined } }> {
  selectNode = this.attached<HTMLSelectElement>('selectNode')
  #value: string | undefined
  #first?: string

  constructor(
    private options: LayerChoiceOptions,
    node?: HTMLElement | null,
  ) {
    super({ template }, node)
    if (options.label) this.selectNode.ariaLabel = options.label
    this.listen(this.selectNode, 'change', () => {
      this.#value = this.selectNode.value
      this.emit('change', { value: this.#value })
    })
    void this.load(
      () => this.findLayers(),
      (infos) => this.list(infos),
    )
  }

  getValue(): string | undefined {
    return this.#value
  }

  /**
   * Without a layer, or where it is gone, the first that shows is chosen. One that is gone stays the value until the
   * user chooses: it may come back.
   */
  setValue(value: string | undefined): void {
    this.#value = value
    const { options } = this.selectNode
    if (!options.length) return
    const isListed = [...options].some((option) => option.value === value)
    const away = !isListed && layersOutOfReach(this.options.map).find(({ id }) => id === value)
    if (away) options.add(new Option(away.title || away.id, away.id))
    const optionOf = (id = '') => [...options].find((option) => option.value === id)
    const found = optionOf(value) ?? optionOf(this.#first) ?? options[0]!
    found.selected = true
    this.#value = value || found.value
  }

  private async findLayers(): Promise<LayerInfo[]> {
    const { map, layersOf = (infos: LayerInfos) => infos.getLayerInfoArray() } = this.options
    if (!map) throw new Error(kestoNls.layerChooserFromMap.failed)
    return layersOf(await LayerInfos.getInstance(map, map.itemInfo))
  }

  private list(infos: LayerInfo[]): void {
    const { none } = this.options
    const lines = infos.map(({ title, id }) => new Option(title, id))
    this.#first = none === undefined ? infos.find((info) => info.isShowInMap())?.id : ''
    this.selectNode.replaceChildren(...(none === undefined ? [] : [new Option(none, '')]), ...lines)
    this.setValue(this.#value)
  }
}
