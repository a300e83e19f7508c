import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import findLayersOnMap, { namesBeside, namesOf } from '../findLayersOnMap'
import type { LayerNames } from '../findStoredLayers'
import type LayerInfo from '../LayerInfos/LayerInfo'
import LayerInfos from '../LayerInfos/LayerInfos'
import { missingLayerOption } from '../showMissingLayers'
import unavailableLayers from '../unavailableLayers'

export interface LayerChoiceOptions {
  map: CorvaneMap
  /** The layers to choose from. By default, all top-level layers of the map, even hidden ones. */
  layersOf?: (infos: LayerInfos) => LayerInfo[] | Promise<LayerInfo[]>
  /** The text of a first option that stands for no layer. */
  none?: string
  /** The name for screen readers, if no label on the page names the list. */
  label?: string
}

const template =
  '<div class="kesto-layer-choice"><select class="kesto-input" data-attach-point="selectNode"></select></div>'

/**
 * A drop-down list to select a layer of the map by ID. While the layers load, and if they fail, the value is the one
 * that was set. If `names` is stored, too, the layer is found again even if its ID changes.
 */
export default class LayerChoice extends Control<{ change: { value: string | undefined } }> {
  selectNode = this.attached<HTMLSelectElement>('selectNode')
  /** Identifies the selected layer by ID, title, and URL. Set stored names before calling `setValue`. */
  names: LayerNames | undefined
  #value: string | undefined
  #infos: LayerInfo[] = []
  #first?: string
  /** The option for a layer that isn't on the map now. */
  #absent?: HTMLOptionElement

  constructor(
    private options: LayerChoiceOptions,
    node?: HTMLElement | null,
  ) {
    super({ template }, node)
    if (options.label) this.selectNode.ariaLabel = options.label
    this.listen(this.selectNode, 'change', () => {
      this.take(this.selectNode.value)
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
   * Without a value, selects the first visible layer. A missing layer stays selected until the user selects another
   * one, because it may come back.
   */
  setValue(value: string | undefined): void {
    this.#value = value
    const { options } = this.selectNode
    this.#absent?.remove()
    if (!options.length) return
    const { map } = this.options
    const names = namesBeside(value ?? '', this.names)
    const [found] = findLayersOnMap([names], this.#infos, namesOf, map)
    if (value && !found) {
      const title = names.title || unavailableLayers(map).find(({ id }) => id === value)?.title || value
      this.#absent = found === null ? new Option(title, value) : missingLayerOption(title, value)
      options.add(this.#absent)
      this.#absent.selected = true
      return
    }
    const id = found?.id ?? this.#first
    const chosen = [...options].find((option) => option.value === id) ?? options[0]!
    chosen.selected = true
    this.take(chosen.value)
  }

  private take(value: string): void {
    this.#value = value
    const info = this.#infos.find(({ id }) => id === value)
    if (info || !value) this.names = info && namesOf(info)
  }

  private async findLayers(): Promise<LayerInfo[]> {
    const { map, layersOf = (infos: LayerInfos) => infos.getLayerInfoArray() } = this.options
    if (!map) throw new Error(kestoNls.layerChooserFromMap.failed)
    return layersOf(await LayerInfos.getInstance(map, map.itemInfo))
  }

  private list(infos: LayerInfo[]): void {
    const { none } = this.options
    const lines = infos.map(({ title, id }) => new Option(title, id))
    this.#infos = infos
    this.#first = none === undefined ? infos.find((info) => info.isShowInMap())?.id : ''
    this.selectNode.replaceChildren(...(none === undefined ? [] : [new Option(none, '')]), ...lines)
    this.setValue(this.#value)
  }
}
