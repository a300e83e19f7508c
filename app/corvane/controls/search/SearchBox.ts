/*
 * Renders the search box and turns typing, keys, clicks and focus changes into calls of abstract
 * methods, behind which a subclass does the searching. The subclass answers through
 * showSuggestions, showNoResults and showLoading. Classes on the container node hold the state of
 * the menus and of loading, and opening one menu closes the others. While suggestions are open the
 * focus stays in the text box, and the suggestion list tracks the active option. Setting the
 * sources or the active index rebuilds the source menu and the placeholder.
 */
import '../../css/Search.css'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import jsapi from '../../nls/jsapi'
import english from '../../nls/jsapi.json'
import _StatefulWidget from '../_StatefulWidget'
import css from './css'
import { createFailureNote, createSourceMenu, createSuggestionGroups } from './menus'
import SuggestionList from './SuggestionList'
import type { AnySuggestion, BySource, SearchSource, SourceIndex } from './types'

const texts = jsapi.widgets.Search.main

/**
 * The backslashes keep the placeholders in the string, to be filled with the texts and class names
 * that the constructor passes on.
 */
const template = `
<div class="corvaneSearch">
  <div class="searchContainer" data-attach-point="containerNode">
    <form class="\${searchGroup}" data-attach-point="formNode">
      <button type="button" class="\${searchBtn} \${searchToggle}" title="\${searchIn}" aria-haspopup="menu" aria-expanded="false" data-attach-point="sourcesBtnNode">
        <span class="\${searchSourceName}" data-attach-point="sourceNameNode"></span>
        <span class="\${searchToggleIcon}"></span>
      </button>
      <div class="\${searchInputGroup}">
        <input class="\${searchInput}" type="text" dir="auto" role="combobox" aria-autocomplete="list" aria-expanded="false" autocomplete="off" autocorrect="off" autocapitalize="off" spellcheck="false" enterkeyhint="search" data-attach-point="inputNode">
        <span class="\${searchSpinner}"></span>
        <button type="button" class="\${searchBtn} \${searchClear}" aria-label="\${clear}" data-attach-point="clearNode"><span class="\${searchClearIcon}"></span></button>
      </div>
      <button type="submit" class="\${searchBtn} \${searchSubmit}" title="\${search}" aria-label="\${search}" data-attach-point="submitNode"><span class="\${searchIcon}"></span></button>
    </form>
    <div class="\${searchMenu} \${suggestionsMenu}" data-attach-point="suggestionsNode">
      <div role="listbox" aria-label="\${suggestions}" data-attach-point="list"></div>
      <div data-attach-point="failures"></div>
    </div>
    <div class="\${searchMenu} \${sourcesMenu}" data-attach-point="sourcesNode"></div>
    <div class="\${searchMenu} \${searchNoResultsMenu}" data-attach-point="noResultsMenuNode"></div>
    <div class="toolkit-only-said" role="status" data-attach-point="status"></div>
  </div>
</div>`

const menuClasses = {
  suggestions: css.showSuggestions,
  sources: css.showSources,
  noResults: css.showNoResults,
} as const

/**
 * Numbers the boxes whose node has no id, so that the ids derived from it differ between boxes on
 * a page.
 */
let instanceCount = 0

/** The user interface of the search control: the text box with its keyboard handling, and the menus below it. */
export default abstract class SearchBox<Events extends object> extends _StatefulWidget<Events> {
  readonly css = css
  /**
   * `declare` gives only the type. A plain field would be set to undefined after the base
   * constructor has run.
   */
  declare allPlaceholder: string
  declare enableSourcesMenu: boolean
  declare enableSuggestionsMenu: boolean
  declare enableSearchingAll: boolean
  declare maxSuggestions: number
  /**
   * showSuggestions reads this, so it has to be set before that call. Null counts as no
   * suggestions.
   */
  suggestResults: BySource<AnySuggestion> | null = null

  formNode = this.attached<HTMLFormElement>('formNode')
  inputNode = this.attached<HTMLInputElement>('inputNode')
  submitNode = this.attached<HTMLButtonElement>('submitNode')
  clearNode = this.attached<HTMLButtonElement>('clearNode')
  sourcesBtnNode = this.attached<HTMLButtonElement>('sourcesBtnNode')
  sourceNameNode = this.attached('sourceNameNode')
  suggestionsNode = this.attached('suggestionsNode')
  sourcesNode = this.attached('sourcesNode')
  noResultsMenuNode = this.attached('noResultsMenuNode')
  protected id: string

  #status = this.attached('status')
  #failures = this.attached('failures')
  #list: SuggestionList
  /**
   * The theme's class names as last set, which the setter needs to remove them again.
   */
  #theme = ''
  #value = ''
  #sources: SearchSource[] = []
  #activeIndex: SourceIndex = 0
  #hasButtonMode = false
  #isExpanded = false

  constructor(node?: HTMLElement | string | null) {
    // Class names come last, so they win over a text with the same key.
    super({ template, texts: { ...texts, ...css } }, node)
    this.id = this.domNode.id ||= `corvaneSearch_${instanceCount++}`
    const list = this.attached('list')
    list.id = `${this.id}_suggestions`
    this.inputNode.setAttribute('aria-controls', list.id)
    this.#list = new SuggestionList(this.inputNode, list)

    this.listen(this.formNode, 'submit', (event) => {
      // Otherwise the browser would send the form and leave the page.
      event.preventDefault()
      this.#submit()
    })
    this.listen(this.inputNode, 'input', () => {
      // Goes through the setter, which also updates the class that marks a filled box.
      this.value = this.inputNode.value
      this.#hide('noResults')
      this.scheduleSuggestions()
    })
    // During composition with an input method, Enter and the arrow keys belong to that method.
    this.listen(this.inputNode, 'keydown', (event) => event.isComposing || this.#handleInputKey(event))
    this.listen(this.inputNode, 'click', () => this.#reopenSuggestions())
    this.listen(this.clearNode, 'click', () => {
      this.clear()
      this.inputNode.focus()
    })
    // Listens on the menu instead of the options, because the options are replaced with each new
    // list.
    this.listen(this.suggestionsNode, 'click', ({ target }) =>
      this.#selectOption((target as Element).closest<HTMLElement>('[role=option]')),
    )
    // Keep the focus in the text box, which handles the keys for the menu.
    this.listen(this.suggestionsNode, 'mousedown', (event) => event.preventDefault())
    this.listen(this.sourcesBtnNode, 'click', () => this.#toggleSources())
    this.listen(this.sourcesBtnNode, 'keydown', (event) => this.#handleSourcesKey(event))
    this.listen(this.sourcesNode, 'keydown', (event) => this.#handleSourcesKey(event))
    this.listen(this.sourcesNode, 'click', ({ target }) => this.#selectSource(target as Element))
    const handleLeave = (target: EventTarget | null) => {
      if (this.domNode.contains(target as Node | null)) return
      this.cancelSuggestions()
      this._hideMenus()
    }
    // Capturing lets this run even if an element on the page stops the event from bubbling.
    this.listen(document, 'pointerdown', ({ target }) => handleLeave(target), { capture: true })
    // Without a related target, for example when the window loses the focus, the menus stay open.
    this.listen(this.domNode, 'focusout', ({ relatedTarget }) => relatedTarget && handleLeave(relatedTarget))
  }

  abstract clear(): void
  /** Searches for the text in the box. */
  protected abstract searchValue(): void
  /**
   * Gets the numbers from the data attributes of the chosen option.
   */
  protected abstract selectSuggestion(sourceIndex: number, index: number): void
  protected abstract scheduleSuggestions(): void
  /**
   * Called before the box closes its menus or moves to another one, so that late suggestions don't
   * open theirs again.
   */
  protected abstract cancelSuggestions(): void

  // Properties

  get value(): string {
    return this.#value
  }

  set value(value: string) {
    this.#value = value ?? ''
    // Writes only a different value, because assigning to a text box can move the cursor to its
    // end.
    if (this.inputNode.value !== this.#value) this.inputNode.value = this.#value
    this.containerNode.classList.toggle(css.hasValue, !!this.#value)
  }

  get sources(): SearchSource[] {
    return this.#sources
  }

  set sources(sources: SearchSource[]) {
    // Changing the array in place doesn't update the menu; it has to be assigned again.
    this.#sources = sources ?? []
    this.#updateSources()
  }

  /** The index of the source to search, or "all". */
  get activeSourceIndex(): SourceIndex {
    return this.#activeIndex
  }

  set activeSourceIndex(index: SourceIndex) {
    this.#activeIndex = index
    this.#updateSources()
  }

  get theme(): string {
    return this.#theme
  }

  set theme(theme: string) {
    // An empty theme splits into one empty string, and classList throws on that, hence the filter.
    this.domNode.classList.remove(...this.#theme.split(' ').filter(Boolean))
    this.domNode.classList.add(...theme.split(' ').filter(Boolean))
    this.#theme = theme
  }

  get visible(): boolean {
    return !this.domNode.hidden
  }

  set visible(visible: boolean) {
    this.domNode.hidden = !visible
  }

  get maxLength(): number {
    return this.inputNode.maxLength
  }

  set maxLength(length: number) {
    this.inputNode.maxLength = length
  }

  /** Whether the box can collapse to its button. */
  get enableButtonMode(): boolean {
    return this.#hasButtonMode
  }

  set enableButtonMode(hasButtonMode: boolean) {
    this.#hasButtonMode = hasButtonMode
    this.#updateButtonMode()
  }

  get expanded(): boolean {
    return this.#isExpanded
  }

  set expanded(expanded: boolean) {
    // Kept even while button mode is off, and takes effect once the mode is turned on.
    this.#isExpanded = expanded
    this.#updateButtonMode()
  }

  toggle(expanded = !this.expanded): void {
    this.expanded = expanded
  }

  blur(): void {
    this.inputNode.blur()
  }

  // Menus

  _setPlaceholder(index: SourceIndex): void {
    const source = index === 'all' ? undefined : this.sources[index]
    const configured = index === 'all' ? this.allPlaceholder || texts.allPlaceholder : source?.placeholder
    // Portals provide the default text in English, and stored configurations repeat it.
    const placeholder =
      configured === english.widgets.Search.main.placeholder ? texts.placeholder : configured
    this.sourceNameNode.textContent = index === 'all' ? texts.all : (source?.name ?? '')
    this.inputNode.placeholder = this.inputNode.title = placeholder ?? ''
    // An empty placeholder is skipped too, so the box is still named after its source or, failing
    // that, the search itself.
    this.inputNode.ariaLabel = placeholder || source?.name || texts.search
  }

  _hideSuggestionsMenu(): void {
    this.#hide('suggestions')
    // Otherwise Enter would still select the option that was active in the hidden menu.
    this.#list.activate(null)
  }

  _hideMenus(): void {
    this._hideSuggestionsMenu()
    this.#hide('sources')
    this.#hide('noResults')
  }

  /** Shows suggestions for the typed text, and which sources failed. */
  protected showSuggestions(typed: string, errors: Record<number, Error> | null): void {
    if (!this.enableSuggestionsMenu) return
    const { sources, suggestResults, id } = this
    // A source's own limit wins; if it is missing or 0, the general one applies.
    const getLimit = (source: SearchSource) => source.maxSuggestions || this.maxSuggestions
    // Headers are needed only where suggestions of several sources can appear together.
    const hasHeaders = sources.length > 1 && this.activeSourceIndex === 'all'
    const groups = createSuggestionGroups(suggestResults ?? {}, typed, { id, sources, getLimit, hasHeaders })
    this.#list.fill(groups)
    // Runs without errors too, so that the note of an earlier request disappears.
    this.#failures.replaceChildren(...(errors ? [createFailureNote(errors, sources)] : []))
    // The menu also opens for failures alone, to show the note about them.
    if (groups.length || errors) this.#show('suggestions')
    else this._hideSuggestionsMenu()
    const optionCount = this.suggestionsNode.querySelectorAll('[role=option]').length
    // Without options, the failure note is announced, or nothing if there is none.
    this.announce(
      optionCount ? texts.suggestionCount.replace('${count}', String(optionCount)) : getTexts(this.#failures),
    )
  }

  /** Shows a notice, such as that nothing was found, and which sources failed, with a button to try again. */
  protected showNoResults(
    notice: HTMLElement[],
    errors: Record<number, Error> | null,
    retry: () => void,
  ): void {
    const body = make('div', css.searchNoResultsBody)
    body.append(...notice)
    if (errors) {
      const button = make('button', 'searchLink', { type: 'button', textContent: loadingTexts.tryAgain })
      button.addEventListener('click', () => {
        retry()
        this.#focusUnlessTouch()
      })
      body.append(createFailureNote(errors, this.sources), button)
    }
    this.noResultsMenuNode.replaceChildren(body)
    this.#show('noResults')
    this.announce(getTexts(body))
  }

  /** Whether a search is in progress. */
  get isLoading(): boolean {
    return this.containerNode.classList.contains(css.searchLoading)
  }

  protected showLoading(isLoading: boolean): void {
    this.containerNode.classList.toggle(css.searchLoading, isLoading)
    // The end of loading empties the status, so call this before showing results, or their
    // announcement is lost.
    this.announce(isLoading ? texts.searching : '')
  }

  /** Announces a text to screen readers. */
  protected announce(text: string): void {
    this.#status.textContent = text
  }

  /**
   * Closes the other menus first, so that at most one is open. Only the suggestions and the
   * sources have a control whose expanded state must follow.
   */
  #show(menu: keyof typeof menuClasses): void {
    for (const other of Object.keys(menuClasses) as (keyof typeof menuClasses)[])
      if (other !== menu) this.#hide(other)
    this.containerNode.classList.add(menuClasses[menu])
    if (menu === 'suggestions') this.inputNode.ariaExpanded = 'true'
    if (menu === 'sources') this.sourcesBtnNode.ariaExpanded = 'true'
  }

  #hide(menu: keyof typeof menuClasses): void {
    this.containerNode.classList.remove(menuClasses[menu])
    if (menu === 'suggestions') this.inputNode.ariaExpanded = 'false'
    if (menu === 'sources') this.sourcesBtnNode.ariaExpanded = 'false'
  }

  #isShown(menu: keyof typeof menuClasses): boolean {
    return this.containerNode.classList.contains(menuClasses[menu])
  }

  #updateButtonMode(): void {
    const { classList } = this.containerNode
    classList.toggle(css.hasButtonMode, this.#hasButtonMode)
    // Outside button mode, both this class and the collapsed one are off; within it, exactly one
    // is on.
    classList.toggle(css.searchExpanded, this.#hasButtonMode && this.#isExpanded)
    classList.toggle(css.searchCollapsed, this.#hasButtonMode && !this.#isExpanded)
  }

  // The text box

  /** In button mode, the button also opens the box, and collapses it again if it is empty. */
  #submit(): void {
    const isCollapsed = this.#hasButtonMode && !this.expanded
    // A collapsed box opens without searching, even if it holds text. An open, empty one
    // collapses, and an open one with text goes on to the search.
    if (this.#hasButtonMode && (isCollapsed || !this.value)) {
      this.toggle()
      if (isCollapsed) this.inputNode.focus()
      return
    }
    this.searchValue()
    this.#focusUnlessTouch()
  }

  /** On touch screens, the box gives up the focus, because the keyboard would cover the results. */
  #focusUnlessTouch(): void {
    if (matchMedia('(pointer: coarse)').matches) this.blur()
    else this.inputNode.focus()
  }

  /**
   * Enter without an active option isn't handled here, so the browser submits the form and #submit
   * takes over.
   */
  #handleInputKey(event: KeyboardEvent): void {
    const { key } = event
    const { active } = this.#list
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      stopEvent(event)
      this.cancelSuggestions()
      // If the menu was closed, the same key press opens it and moves to an option. Without
      // suggestions, nothing happens.
      if (this.#reopenSuggestions()) this.#list.step(key === 'ArrowDown' ? 1 : -1)
    } else if (key === 'Enter' && active) {
      // Keeps Enter from also submitting the form, which would search for the typed text.
      event.preventDefault()
      this.#selectOption(active)
    } else if (key === 'Tab' || key === 'Escape') {
      this.cancelSuggestions()
      // Has to be read before the menus are hidden below.
      const isOpen = Object.values(menuClasses).some((name) => this.containerNode.classList.contains(name))
      // Escape could also close the panel that contains the box.
      if (key === 'Escape' && isOpen) stopEvent(event)
      // Tab keeps the notice about failed sources open, because the focus moves to its "Try again" button.
      if (key === 'Tab') this._hideSuggestionsMenu()
      else this._hideMenus()
    }
  }

  /**
   * Hiding the menu leaves its options in place, so they can be shown again without a new request.
   * The result says whether there are any, not whether the menu was closed.
   */
  #reopenSuggestions(): boolean {
    const hasAny = !!this.suggestionsNode.querySelector('[role=option]')
    if (hasAny && !this.#isShown('suggestions')) this.#show('suggestions')
    return hasAny
  }

  #selectOption(option: HTMLElement | null): void {
    if (!option) return
    const { sourceIndex, index } = option.dataset
    this.selectSuggestion(Number(sourceIndex), Number(index))
    this.#focusUnlessTouch()
  }

  // Sources

  #updateSources(): void {
    const { sources, activeSourceIndex } = this
    // A single source leaves nothing to choose, so the menu is emptied. The two enabling options
    // are read here, so a change to them shows only after the next update.
    const hasMenu = this.enableSourcesMenu && sources.length > 1
    this.containerNode.classList.toggle(css.hasMultipleSources, hasMenu)
    this.sourcesNode.replaceChildren(
      ...(hasMenu ? [createSourceMenu(sources, activeSourceIndex, this.enableSearchingAll)] : []),
    )
    this._setPlaceholder(activeSourceIndex)
  }

  #toggleSources(): void {
    if (this.#isShown('sources')) this.#hide('sources')
    else {
      this.cancelSuggestions()
      this.#show('sources')
      // Comes after the menu is shown, because an element that isn't displayed can't take the
      // focus.
      this.sourcesNode.querySelector<HTMLElement>('[aria-checked=true]')?.focus()
    }
  }

  #selectSource(target: Element): void {
    // The click may land on an element inside the item, so the item is looked up from there.
    const index = target.closest<HTMLElement>('[data-index]')?.dataset['index']
    // The index is still a string here, so "0", the first source, passes this check.
    if (!index) return
    this.#hide('sources')
    // The setter rebuilds the menu and removes the item that had the focus, so the focus moves to
    // the text box afterwards.
    this.activeSourceIndex = index === 'all' ? 'all' : Number(index)
    this.inputNode.focus()
  }

  /** Up and Down move through the sources and the button that opens their menu, in a circle. */
  #handleSourcesKey(event: KeyboardEvent): void {
    const { key, target } = event
    const items = [this.sourcesBtnNode, ...this.sourcesNode.querySelectorAll<HTMLElement>('[data-index]')]
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      stopEvent(event)
      this.#show('sources')
      const nextIndex = items.indexOf(target as HTMLButtonElement) + (key === 'ArrowDown' ? 1 : -1)
      // With three sources there are four items. Down on the last gives 4 % 4 = 0, the button; Up
      // on the button gives -1, which `at` reads as the last source.
      items.at(nextIndex % items.length)!.focus()
    } else if (key === 'Escape' && this.#isShown('sources')) {
      stopEvent(event)
      this.#hide('sources')
      this.inputNode.focus()
    } else if ((key === 'Enter' || key === ' ') && target !== this.sourcesBtnNode) {
      stopEvent(event)
      this.#selectSource(target as Element)
    }
  }
}

/** The texts of all innermost elements, separated by spaces. */
function getTexts(node: HTMLElement): string {
  // Taking only elements without children keeps a text from being repeated by its ancestors. Text
  // directly beside a child element is left out.
  return Array.from(node.querySelectorAll(':not(:has(*))'), ({ textContent }) => textContent).join(' ')
}

function stopEvent(event: Event): void {
  // Prevents the browser's own action, such as moving the cursor or scrolling, and keeps the key
  // from handlers further out.
  event.preventDefault()
  event.stopPropagation()
}
