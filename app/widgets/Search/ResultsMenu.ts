import type { SearchAnswer, SearchResult, SearchSource, SourceIndex } from 'corvane/controls/Search'
import { failureNote, suggestionGroups } from 'corvane/controls/search/menus'
import Control from 'toolkit/Control'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import navigateWithArrows, { alongColumn } from 'toolkit/navigateWithArrows'
import type texts from './nls/strings.json'
import { defaults } from './SearchConfig'

interface Events {
  choose: [result: SearchResult]
  /** The user wants to search again, because some sources didn't respond. */
  again: []
  /** Escape was pressed. */
  leave: []
}

const template = `
<div class="corvaneSearch results" hidden>
  <button type="button" class="show-all-results kesto-ellipsis" title="\${showAll}" aria-expanded="false" data-attach-point="lineNode"></button>
  <div class="searchMenu" data-attach-point="menuNode"></div>
</div>`

const items = '[role=menuitem]'

/**
 * Lists the results of the last search, so that the user can go from one to the next. It collapses to a single line.
 */
export default class ResultsMenu extends Control<Events> {
  #line = this.attached('lineNode')
  #menu = this.attached('menuNode')
  #answer: SearchAnswer | null = null

  constructor(
    private nls: typeof texts,
    node: HTMLElement,
  ) {
    super({ template, texts: nls }, node)
    this.own(navigateWithArrows(this.#menu, items, alongColumn))
    this.listen(this.#line, 'click', () => {
      this.fold(false)
      this.#menu.querySelector<HTMLElement>(`${items}[tabindex="0"]`)?.focus()
    })
    this.listen(this.#menu, 'click', ({ target }) => this.choose(target as Element))
    this.listen(this.domNode, 'keydown', (event) => this.press(event))
    this.listen(document, 'pointerdown', ({ target }) => {
      if (!this.domNode.contains(target as Node)) this.fold()
    })
  }

  /** Lists the results. Without any, the menu stays hidden. */
  fill(answer: SearchAnswer, sources: SearchSource[]): void {
    const { results, errors, value, activeSourceIndex } = answer
    this.clear()
    if (!results) return
    this.#answer = answer
    this.#line.replaceChildren(
      this.nls.showAllResults,
      make('strong', '', { textContent: value, dir: 'auto' }),
    )
    const list = make('div', '', { role: 'menu', ariaLabel: this.nls.showAll })
    list.append(
      ...suggestionGroups(results, value, {
        id: `${this.domNode.id}_result`,
        sources,
        role: 'menuitem',
        hasHeaders: sources.length > 1 && activeSourceIndex === 'all',
        limitOf: ({ maxResults }) => maxResults || defaults.maxResults,
      }),
    )
    for (const [index, item] of list.querySelectorAll<HTMLElement>(items).entries()) {
      item.tabIndex = index ? -1 : 0
      item.title = item.textContent!
    }
    this.#menu.append(list)
    if (errors) this.#menu.append(this.failureOf(errors, sources))
    this.domNode.hidden = false
    this.fold(false)
  }

  clear(): void {
    this.#answer = null
    this.#menu.replaceChildren()
    this.domNode.hidden = true
  }

  get isOpen(): boolean {
    return !this.domNode.hidden && !this.#menu.hidden
  }

  fold(isFolded = true): void {
    this.#menu.hidden = isFolded
    this.#line.hidden = !isFolded
  }

  /** Highlights the selected result, or none if it isn't listed. */
  mark(result: SearchResult | null, sourceIndex?: SourceIndex): void {
    const index = result ? (this.#answer?.results?.[sourceIndex as number]?.indexOf(result) ?? -1) : -1
    for (const item of this.#menu.querySelectorAll<HTMLElement>(items)) {
      const { index: place, sourceIndex: source } = item.dataset
      const isChosen = place === String(index) && source === String(sourceIndex)
      item.classList.toggle('result-item-selected', isChosen)
      item.ariaCurrent = isChosen ? 'true' : null
    }
  }

  private choose(target: Element): void {
    const { index, sourceIndex } = target.closest<HTMLElement>(items)?.dataset ?? {}
    const result = this.#answer?.results?.[Number(sourceIndex)]?.[Number(index)]
    if (result) this.emit('choose', ...([result] as [SearchResult]))
  }

  private press(event: KeyboardEvent): void {
    const target = event.target as HTMLElement
    if (event.key === 'Escape' && this.isOpen) {
      event.stopPropagation()
      this.fold()
      this.emit('leave')
    } else if ((event.key === 'Enter' || event.key === ' ') && target.matches(items)) {
      event.preventDefault()
      this.choose(target)
    }
  }

  private failureOf(errors: Record<number, Error>, sources: SearchSource[]): HTMLElement {
    const note = failureNote(errors, sources)
    const button = make('button', 'searchLink', { type: 'button', textContent: loadingTexts.tryAgain })
    button.addEventListener('click', () => this.emit('again'))
    note.append(button)
    return note
  }
}
