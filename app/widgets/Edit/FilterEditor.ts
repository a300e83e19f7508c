import type TemplatePicker from 'corvane/controls/editing/TemplatePicker'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import Control from 'toolkit/Control'
import './css/filterEditor.css'

/** What the filter reads of the widget that it stands in. */
export interface FilteredWidget {
  editor: { templatePicker: TemplatePicker } | null
  nls: { featureLayers: string; all: string; searchTemplates: string; noAvailableTempaltes: string }
  _layerObjectsParaForTempaltePicker: FeatureLayer[]
}

export interface FilterEditorOptions {
  _settings?: object
  _editWidget: FilteredWidget
}

const template = `
<div class="kesto-widget-FilterEditor" data-attach-point="filterEditorDiv">
  <label for="\${id}">\${featureLayers}</label>
  <select class="flDropDown kesto-input" id="\${id}" data-attach-point="selectDropDown">
    <option value="all">\${all}</option>
  </select>
  <input type="search" class="searchtextbox kesto-input" placeholder="\${searchTemplates}"
    aria-label="\${searchTemplates}" data-attach-point="filterTextBox">
</div>`

let count = 0

/** Narrows the templates that a widget offers: to those of one layer, and to those whose names hold a text. */
export default class FilterEditor extends Control {
  declaredClass = 'kesto.controls.FilterEditor'
  readonly selectDropDown = this.attached<HTMLSelectElement>('selectDropDown')
  readonly filterTextBox = this.attached<HTMLInputElement>('filterTextBox')
  #picker: TemplatePicker
  #pattern: RegExp | null = null

  constructor(
    private options: FilterEditorOptions,
    node?: HTMLElement | null,
  ) {
    const { editor, nls, _layerObjectsParaForTempaltePicker: layers } = options._editWidget
    super({ template, texts: { ...nls, id: `kesto-filter-editor-${++count}` } }, node)
    this.#picker = editor!.templatePicker
    this.selectDropDown.append(...layers.map(({ id, name }) => new Option(name, id)))
    this.#narrowItems(nls.noAvailableTempaltes)
    this.listen(this.selectDropDown, 'change', () => this._onLayerFilterChanged())
    this.listen(this.filterTextBox, 'input', () => this._onTempalteFilterChanged())
    this.listen(this.filterTextBox, 'keydown', (event) => {
      if (event.key !== 'ArrowDown') return
      event.preventDefault()
      this.#picker.grid.focus()
    })
  }

  /** A layer may have any name, and any id. */
  get #isAll(): boolean {
    return this.selectDropDown.selectedIndex === 0
  }

  #narrowItems(noneLeft: string): void {
    const picker = this.#picker
    const all = picker._getItemsFromLayer
    picker._getItemsFromLayer = (layer, position) => {
      const items = all.call(picker, layer, position)
      const left = items.filter(({ label }) => !this.#pattern || this.#pattern.test(label))
      if (!left.length) picker.grid.noDataMessage = noneLeft
      return left
    }
  }

  private _onLayerFilterChanged(): void {
    const { _layerObjectsParaForTempaltePicker: layers } = this.options._editWidget
    this.#picker.clearSelection()
    this.#picker.featureLayers = this.#isAll ? layers : [layers[this.selectDropDown.selectedIndex - 1]!]
    this.#update()
  }

  private _onTempalteFilterChanged(): void {
    const { filterTextBox: box } = this
    const pattern = patternOf(box.value)
    box.ariaInvalid = String(pattern === undefined)
    // Until the text is a pattern again, the last one holds.
    if (pattern === undefined) return
    this.#pattern = pattern
    this.#update()
  }

  #update(): void {
    this.#picker.grouping = this.#isAll && !this.#pattern
    this.#picker.update()
  }
}

/** Null for no text, undefined for what isn't a pattern. */
function patternOf(text: string): RegExp | null | undefined {
  try {
    return text ? new RegExp(text, 'i') : null
  } catch {
    return undefined
  }
}
