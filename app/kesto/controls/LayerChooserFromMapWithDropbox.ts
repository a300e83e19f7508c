import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type { LayerObject } from '../LayerInfos/records'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/layerChooserFromMap.css'
import type LayerChooserFromMap from './LayerChooserFromMap'

export interface DropboxOptions extends WidgetOptions {
  layerChooser?: LayerChooserFromMap
}

const template = `
<div>
  <button type="button" class="box" aria-expanded="false" data-attach-point="boxNode">
    <span class="layer-names" data-attach-point="layerNameNode"></span>
    <span class="drop-select kesto-icon kesto-icon-down"></span>
  </button>
  <div class="layer-choose" hidden data-attach-point="layerChooseNode"></div>
</div>`

/** A box with the names of the selected layers. Clicking it opens the tree to select them from. */
export default class LayerChooserFromMapWithDropbox extends Control<{ 'selection-change': LayerObject[] }> {
  declaredClass = 'kesto.controls.LayerChooserFromMapWithDropbox'
  layerChooser?: LayerChooserFromMap
  layerNameNode = this.attached('layerNameNode')
  layerChooseNode = this.attached('layerChooseNode')
  selectedLayers?: LayerObject[]
  #box = this.attached('boxNode')

  constructor({ layerChooser, ...options }: DropboxOptions = {}, node?: HTMLElement | string | null) {
    super({ template, baseClass: 'kesto-layer-chooser-from-map-withdropbox' }, node)
    applyWidgetOptions(this, options)
    this.#box.title = kestoNls.layerChooserFromMap.choose
    this.listen(this.#box, 'click', () => this._onDropDownClick())
    this.listen(this.domNode, 'keydown', (event) => {
      if (event.key !== 'Escape' || this.layerChooseNode.hidden) return
      // Keep the surrounding dialog open.
      event.preventDefault()
      event.stopPropagation()
      this.hideChooseNode()
    })
    this.showNames([])
    if (!layerChooser) return
    this.layerChooser = this.own(layerChooser)
    layerChooser.domNode.style.zIndex = '1'
    layerChooser.placeAt(this.layerChooseNode)
    this.own(layerChooser.on('tree-click', () => this.handleSelection()))
  }

  override startup(): void {
    super.startup()
    this.layerChooser?.startup()
  }

  showChooseNode(): void {
    this.layerChooseNode.hidden = false
    this.#box.ariaExpanded = 'true'
    // In case the caller never started this control.
    this.layerChooser?.startup()
  }

  hideChooseNode(): void {
    if (this.layerChooseNode.contains(document.activeElement)) this.#box.focus()
    this.layerChooseNode.hidden = true
    this.#box.ariaExpanded = 'false'
  }

  _onDropDownClick(): void {
    if (this.layerChooseNode.hidden) this.showChooseNode()
    else this.hideChooseNode()
  }

  private handleSelection(): void {
    const infos = this.layerChooser!.getSelectedItems().map(({ layerInfo }) => layerInfo)
    this.showNames(infos.map(({ title = '' }) => title))
    const layers = infos.map(({ layerObject }) => layerObject)
    const previous = this.selectedLayers
    const isSame =
      previous?.length === layers.length &&
      layers.every(({ id }) => previous.some((layer) => layer.id === id))
    if (isSame) return
    this.selectedLayers = layers
    if (!layers.length) return
    this.hideChooseNode()
    this.emit('selection-change', layers)
  }

  private showNames(names: string[]): void {
    const { choose } = kestoNls.layerChooserFromMap
    this.layerNameNode.replaceChildren(
      ...(names.length
        ? names.map((textContent) => make('span', '', { textContent }))
        : [make('i', '', { textContent: choose })]),
    )
  }
}
