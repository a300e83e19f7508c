import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import findLayersOnMap, { getStoredNames, namesOf } from '../findLayersOnMap'
import type { LayerNames } from '../findStoredLayers'
import findUnavailableLayers from '../findUnavailableLayers'
import type LayerInfo from '../LayerInfos/LayerInfo'
import LayerInfos from '../LayerInfos/LayerInfos'
import { missingLayerOption } from '../showMissingLayers'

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
  #defaultId?: string
  /** The option for a layer that isn't on the map now. */
  #missingOption?: HTMLOptionElement

  constructor(
    private options: LayerChoiceOptions,
    node?: HTMLElement | null,
  ) {
    super({ template }, node)
    if (options.label) this.selectNode.ariaLabel = options.label
    this.listen(this.selectNode, 'change', () => {
      this.storeSelection(this.selectNode.value)
      this.emit('change', { value: this.#value })
    })
    void this.load(
      () => this.findLayers(),
      (infos) => this.fillOptions(infos),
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
    this.#missingOption?.remove()
    if (!options.length) return
    const { map } = this.options
    const names = getStoredNames(value ?? '', this.names)
    const [found] = findLayersOnMap([names], this.#infos, namesOf, map)
    if (value && !found) {
      const title = names.title || findUnavailableLayers(map).find(({ id }) => id === value)?.title || value
      this.#missingOption = found === null ? new Option(title, value) : missingLayerOption(title, value)
      options.add(this.#missingOption)
      this.#missingOption.selected = true
      return
    }
    const id = found?.id ?? this.#defaultId
    const selectedOption = [...options].find((option) => option.value === id) ?? options[0]!
    selectedOption.selected = true
    this.storeSelection(selectedOption.value)
  }

  private storeSelection(value: string): void {
    this.#value = value
    const info = this.#infos.find(({ id }) => id === value)
    if (info || !value) this.names = info && namesOf(info)
  }

  private async findLayers(): Promise<LayerInfo[]> {
    const { map, layersOf = (infos: LayerInfos) => infos.getLayerInfoArray() } = this.options
    if (!map) throw new Error(kestoNls.layerChooserFromMap.failed)
    return layersOf(await LayerInfos.getInstance(map, map.itemInfo))
  }

  private fillOptions(infos: LayerInfo[]): void {
    const { none } = this.options
    const layerOptions = infos.map(({ title, id }) => new Option(title, id))
    this.#infos = infos
    this.#defaultId = none === undefined ? infos.find((info) => info.isShowInMap())?.id : ''
    this.selectNode.replaceChildren(...(none === undefined ? [] : [new Option(none, '')]), ...layerOptions)
    this.setValue(this.#value)
  }
}
