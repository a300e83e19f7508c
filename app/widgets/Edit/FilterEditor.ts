/*
 * Narrows what a template picker shows, with a list of layers and a search box. The chosen layer
 * replaces the picker's `featureLayers`, while the text becomes a pattern that is applied where
 * the picker gets its items. Both handlers end in `#update`, which makes the picker build its list
 * again. Layers are looked up by the position of their option, so the widget's array must keep its
 * order while the filter exists.
 */
import type TemplatePicker from 'corvane/controls/editing/TemplatePicker'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import Control from 'toolkit/Control'
import './css/filterEditor.css'

/** The parts of the widget that its filter uses. */
export interface FilteredWidget {
  /**
   * Can be null in the widget, but must be set by the time a filter is created.
   */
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

/**
 * Gives each filter its own ID, so that every label belongs to its own select.
 */
let count = 0

/** Filters a widget's templates by layer, and by a pattern in their names. */
export default class FilterEditor extends Control {
  declaredClass = 'kesto.controls.FilterEditor'
  readonly selectDropDown = this.attached<HTMLSelectElement>('selectDropDown')
  readonly filterTextBox = this.attached<HTMLInputElement>('filterTextBox')
  #picker: TemplatePicker
  /**
   * The last valid pattern, which can differ from the text in the box. Null lets every template
   * through.
   */
  #pattern: RegExp | null = null

  constructor(
    private options: FilterEditorOptions,
    node?: HTMLElement | null,
  ) {
    const { editor, nls, _layerObjectsParaForTempaltePicker: layers } = options._editWidget
    super({ template, texts: { ...nls, id: `kesto-filter-editor-${++count}` } }, node)
    this.#picker = editor!.templatePicker
    // The template's option for all layers stays first, so each layer is one position further down
    // than in the array.
    this.selectDropDown.append(...layers.map(({ id, name }) => new Option(name, id)))
    this.#filterItems(nls.noAvailableTempaltes)
    this.listen(this.selectDropDown, 'change', () => this._onLayerFilterChanged())
    this.listen(this.filterTextBox, 'input', () => this._onTempalteFilterChanged())
    this.listen(this.filterTextBox, 'keydown', (event) => {
      if (event.key !== 'ArrowDown') return
      // Keeps the browser from also handling the key in the text box.
      event.preventDefault()
      this.#picker.grid.focus()
    })
  }

  /** Checks the position, because a layer's name or ID could also be "all". */
  get #isAll(): boolean {
    return this.selectDropDown.selectedIndex === 0
  }

  /**
   * Replaces the picker's method on this one instance. The new function reads `#pattern` at each
   * call, so it is installed once and a later pattern takes effect with the next update.
   */
  #filterItems(emptyMessage: string): void {
    const picker = this.#picker
    const getItems = picker._getItemsFromLayer
    picker._getItemsFromLayer = (layer, position) => {
      // The method was taken off its object, so it needs the picker as `this`.
      const items = getItems.call(picker, layer, position)
      // The pattern has no `g` flag, so `test` starts at the beginning of each label.
      const filtered = items.filter(({ label }) => !this.#pattern || this.#pattern.test(label))
      if (!filtered.length) picker.grid.noDataMessage = emptyMessage
      return filtered
    }
  }

  private _onLayerFilterChanged(): void {
    const { _layerObjectsParaForTempaltePicker: layers } = this.options._editWidget
    // The selected template could belong to a layer that is about to disappear from the list.
    this.#picker.clearSelection()
    // Position 2, for example, is `layers[1]`.
    this.#picker.featureLayers = this.#isAll ? layers : [layers[this.selectDropDown.selectedIndex - 1]!]
    this.#update()
  }

  private _onTempalteFilterChanged(): void {
    const { filterTextBox: box } = this
    const pattern = parsePattern(box.value)
    // An empty text gives null, which counts as valid.
    box.ariaInvalid = String(pattern === undefined)
    // While the text isn't a valid pattern, the last one still applies.
    if (pattern === undefined) return
    this.#pattern = pattern
    this.#update()
  }

  #update(): void {
    // Headings appear only in the full list. This must be set before the update, which uses it.
    this.#picker.grouping = this.#isAll && !this.#pattern
    this.#picker.update()
  }
}

/** Returns null for an empty text, and undefined for an invalid pattern. */
function parsePattern(text: string): RegExp | null | undefined {
  // The constructor throws on an incomplete pattern such as `a(`, which is normal while someone is
  // typing.
  try {
    return text ? new RegExp(text, 'i') : null
  } catch {
    return undefined
  }
}
