import type { SearchResponse, SearchResult, SearchSource, SourceIndex } from 'corvane/controls/Search'
import { createFailureNote, createSuggestionGroups } from 'corvane/controls/search/menus'
import Control from 'toolkit/Control'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import navigateWithArrows, { verticalArrows } from 'toolkit/navigateWithArrows'
import type texts from './nls/strings.json'
import { defaults } from './SearchConfig'

interface Events {
  select: [result: SearchResult]
  /** The user wants to search again, because some sources didn't respond. */
  retry: []
  escape: []
}

const template = `
<div class="corvaneSearch results" hidden>
  <button type="button" class="show-all-results kesto-ellipsis" title="\${showAll}" aria-expanded="false" data-attach-point="lineNode"></button>
  <div class="searchMenu" data-attach-point="menuNode"></div>
</div>`

const itemSelector = '[role=menuitem]'

/**
 * Lists the results of the last search, so that the user can go from one to the next. It collapses to a single line.
 */
export default class ResultsMenu extends Control<Events> {
  #showAllButton = this.attached('lineNode')
  #menu = this.attached('menuNode')
  #response: SearchResponse | null = null

  constructor(
    private nls: typeof texts,
    node: HTMLElement,
  ) {
    super({ template, texts: nls }, node)
    this.own(navigateWithArrows(this.#menu, itemSelector, verticalArrows))
    this.listen(this.#showAllButton, 'click', () => {
      this.collapse(false)
      this.#menu.querySelector<HTMLElement>(`${itemSelector}[tabindex="0"]`)?.focus()
    })
    this.listen(this.#menu, 'click', ({ target }) => this.selectResult(target as Element))
    this.listen(this.domNode, 'keydown', (event) => this.handleKey(event))
    this.listen(document, 'pointerdown', ({ target }) => {
      if (!this.domNode.contains(target as Node)) this.collapse()
    })
  }

  /** Lists the results. Without any, the menu stays hidden. */
  showResults(response: SearchResponse, sources: SearchSource[]): void {
    const { results, errors, value, activeSourceIndex } = response
    this.clear()
    if (!results) return
    this.#response = response
    this.#showAllButton.replaceChildren(
      this.nls.showAllResults,
      make('strong', '', { textContent: value, dir: 'auto' }),
    )
    const list = make('div', '', { role: 'menu', ariaLabel: this.nls.showAll })
    list.append(
      ...createSuggestionGroups(results, value, {
        id: `${this.domNode.id}_result`,
        sources,
        role: 'menuitem',
        hasHeaders: sources.length > 1 && activeSourceIndex === 'all',
        getLimit: ({ maxResults }) => maxResults || defaults.maxResults,
      }),
    )
    for (const [index, item] of list.querySelectorAll<HTMLElement>(itemSelector).entries()) {
      item.tabIndex = index ? -1 : 0
      item.title = item.textContent!
    }
    this.#menu.append(list)
    if (errors) this.#menu.append(this.createFailureNote(errors, sources))
    this.domNode.hidden = false
    this.collapse(false)
  }

  clear(): void {
    this.#response = null
    this.#menu.replaceChildren()
    this.domNode.hidden = true
  }

  get isOpen(): boolean {
    return !this.domNode.hidden && !this.#menu.hidden
  }

  collapse(isCollapsed = true): void {
    this.#menu.hidden = isCollapsed
    this.#showAllButton.hidden = !isCollapsed
  }

  /** Highlights the selected result, or none if it isn't listed. */
  highlight(result: SearchResult | null, sourceIndex?: SourceIndex): void {
    const index = result ? (this.#response?.results?.[sourceIndex as number]?.indexOf(result) ?? -1) : -1
    for (const item of this.#menu.querySelectorAll<HTMLElement>(itemSelector)) {
      const { index: itemIndex, sourceIndex: source } = item.dataset
      const isSelected = itemIndex === String(index) && source === String(sourceIndex)
      item.classList.toggle('result-item-selected', isSelected)
      item.ariaCurrent = isSelected ? 'true' : null
    }
  }

  private selectResult(target: Element): void {
    const { index, sourceIndex } = target.closest<HTMLElement>(itemSelector)?.dataset ?? {}
    const result = this.#response?.results?.[Number(sourceIndex)]?.[Number(index)]
    if (result) this.emit('select', ...([result] as [SearchResult]))
  }

  private handleKey(event: KeyboardEvent): void {
    const target = event.target as HTMLElement
    if (event.key === 'Escape' && this.isOpen) {
      event.stopPropagation()
      this.collapse()
      this.emit('escape')
    } else if ((event.key === 'Enter' || event.key === ' ') && target.matches(itemSelector)) {
      event.preventDefault()
      this.selectResult(target)
    }
  }

  private createFailureNote(errors: Record<number, Error>, sources: SearchSource[]): HTMLElement {
    const note = createFailureNote(errors, sources)
    const button = make('button', 'searchLink', { type: 'button', textContent: loadingTexts.tryAgain })
    button.addEventListener('click', () => this.emit('retry'))
    note.append(button)
    return note
  }
}
