import Control from 'toolkit/Control'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/search.css'

export interface SearchOptions extends WidgetOptions {
  placeholder?: string
  onSearch?: ((text: string) => void) | null
  /** Whether every key press starts a search. */
  searchWhenInput?: boolean
}

const template = `
<div role="search">
  <div class="kesto-input-wrapper">
    <input type="text" class="kesto-input" autocomplete="off" aria-label="\${search}" data-attach-point="inputNode">
  </div>
  <button type="button" class="search-btn" aria-label="\${search}" data-attach-point="btnNode">
    <span class="kesto-icon kesto-icon-search"></span>
  </button>
</div>`

/** Keys that the page around the box still has to handle: to move the focus, and to close a dialog. */
const pageKeys = ['Tab', 'Escape']

/** A search box that passes the typed text to `onSearch`. */
export default class Search extends Control {
  declaredClass = 'kesto.controls.Search'
  onSearch: ((text: string) => void) | null
  inputNode = this.attached<HTMLInputElement>('inputNode')

  constructor(options: SearchOptions = {}, node?: HTMLElement | string | null) {
    super({ template, texts: kestoNls.search, baseClass: 'kesto-search' }, node)
    applyWidgetOptions(this, options)
    this.onSearch = options.onSearch ?? null
    this.inputNode.placeholder = options.placeholder ?? ''
    this.listen(this.inputNode, 'keydown', (event) => {
      if (!pageKeys.includes(event.key)) event.stopPropagation()
      if (event.key === 'Enter' && !event.isComposing) this.doSearch()
    })
    if (options.searchWhenInput) this.listen(this.inputNode, 'keyup', () => this.doSearch())
    this.listen(this.attached('btnNode'), 'click', () => this.doSearch())
  }

  getValue(): string {
    return this.inputNode.value.trim()
  }

  doSearch(): void {
    this.onSearch?.(this.getValue())
  }
}
