import Control from 'toolkit/Control'
import { numberFormat } from 'toolkit/formats'
import make from 'toolkit/make'
import { substitute } from '../../lang'
import analysis from '../../nls/analysis'
import _RefreshMixin from '../_RefreshMixin'
import type { PortalItem } from './ItemPortal'
import type PortalItemStore from './PortalItemStore'
import type { QueryOptions } from './PortalItemStore'

const texts = analysis.browseLayersDlg

interface CardGridOptions {
  store: PortalItemStore
  itemsPerPage: number
  /** The number of pages on each side of the current one that have a link. */
  pagingLinks: number
  renderCard(item: PortalItem, card: HTMLElement): void
}

const template = `
<div class="corvaneCardGrid">
  <div class="cards" data-attach-point="cardsNode"></div>
  <nav class="pages hide" data-attach-point="pagesNode"></nav>
</div>`

/** Shows items as cards, page by page. The user can select one of them. */
export default class CardGrid extends _RefreshMixin(Control) {
  query = ''
  queryOptions: QueryOptions = {}
  selection: PortalItem | null = null
  #options: CardGridOptions
  #cards = this.attached('cardsNode')
  #pages = this.attached('pagesNode')

  constructor(options: CardGridOptions, node?: HTMLElement | null) {
    super({ template }, node)
    this.#options = options
    // Errors are shown instead of the cards, so they don't have to be logged.
    this.listen(this.domNode, 'grid-error', (event) => event.preventDefault())
  }

  /** Loads a page of the query's results. The first page is 0. */
  refresh(page = 0): Promise<void> {
    const { store, itemsPerPage: count } = this.#options
    const options = { ...this.queryOptions, start: page * count, count }
    return this.load(
      () =>
        this._trackError(() => store.query(this.query, options)) as Promise<PortalItem[] & { total: number }>,
      (items) => this.#showCards(items, page),
      this.#cards,
    )
  }

  clearSelection(): void {
    this.selection = null
    for (const card of this.#cards.children) card.ariaPressed = 'false'
  }

  #showCards(items: PortalItem[] & { total: number }, page: number): void {
    this.selection = null
    this.#cards.replaceChildren(...items.map((item) => this.#createCard(item)))
    if (!items.length) this.#cards.append(make('p', 'empty', { textContent: texts.noItemsToDisplay }))
    this.#updatePageLinks(page, Math.ceil(items.total / this.#options.itemsPerPage))
  }

  #createCard(item: PortalItem): HTMLElement {
    const card = make('button', 'card', { type: 'button', ariaPressed: 'false' })
    this.#options.renderCard(item, card)
    card.addEventListener('click', () => {
      const isSelected = this.selection === item
      this.clearSelection()
      if (!isSelected) {
        this.selection = item
        card.ariaPressed = 'true'
      }
      this.emit('select-change', { selection: this.selection })
    })
    return card
  }

  #updatePageLinks(page: number, pageCount: number): void {
    const hadFocus = this.#pages.contains(document.activeElement)
    const { pagingLinks } = this.#options
    const createButton = (targetPage: number, label: string, textContent: string) => {
      const button = make('button', '', { type: 'button', ariaLabel: label, textContent })
      button.disabled = targetPage < 0 || targetPage >= pageCount
      if (targetPage === page) button.ariaCurrent = 'page'
      button.addEventListener('click', () => this.refresh(targetPage))
      return button
    }
    const pageButtons = Array.from({ length: pageCount }, (_, index) => index)
      .filter((index) => Math.abs(index - page) <= pagingLinks)
      .map((index) => {
        const number = numberFormat({}).format(index + 1)
        return createButton(index, substitute({ page: number }, texts.page), number)
      })
    this.#pages.replaceChildren(
      createButton(page - 1, texts.previousPage, '‹'),
      ...pageButtons,
      createButton(page + 1, texts.nextPage, '›'),
    )
    this.#pages.classList.toggle('hide', pageCount <= 1)
    if (hadFocus) this.#pages.querySelector<HTMLElement>('[aria-current]')?.focus()
  }
}
