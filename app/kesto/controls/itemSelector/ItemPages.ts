import addToken from 'corvane/io/addToken'
import lang from 'corvane/lang'
import { dateText } from 'corvane/layers/fieldText'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import navigateWithArrows, { horizontalArrows, verticalArrows } from 'toolkit/navigateWithArrows'
import type { PortalItem, PortalQuery, SearchResult } from '../../Portal'
import portalUrlUtils from '../../portalUrlUtils'
import portalUtils from '../../portalUtils'
import setAriaDisabled from '../../utils/setAriaDisabled'
import { localizeNumber } from '../../utils/texts'

/** An item's element, with the item itself. */
export type ItemNode = HTMLElement & { item: PortalItem }

/** Adds the owner's content to an item's element. */
export type ItemContentHook = (node: ItemNode, item: PortalItem) => void

const template = `
<div>
  <div class="items" data-attach-point="itemsNode"></div>
  <div class="pager" hidden data-attach-point="pagerNode">
    <button type="button" aria-label="\${previous}" title="\${previous}" data-attach-point="previousNode"></button>
    <span role="status" data-attach-point="rangeNode"></span>
    <button type="button" aria-label="\${next}" title="\${next}" data-attach-point="nextNode"></button>
  </div>
</div>`

/** The results of a portal search, page by page. */
export default class ItemPages extends Control<{ update: [] }> {
  onCreateItemContent: ItemContentHook | null = null
  #portalUrl = ''
  #query: PortalQuery = { q: '' }
  #currentResult: SearchResult<PortalItem> | null = null
  #items = this.attached('itemsNode')
  #previous = this.attached('previousNode')
  #next = this.attached('nextNode')

  constructor() {
    super({ template, texts: kestoNls.itemSelector, baseClass: 'kesto-item-pages' })
    this.own(navigateWithArrows(this.#items, '.choose', () => this.getKeySteps()))
    this.listen(this.#previous, 'click', () => {
      const { start = 1 } = this.#currentResult ?? {}
      if (start > 1) this.loadPage(Math.max(1, start - this.#query.num!))
    })
    this.listen(this.#next, 'click', () => {
      const { nextStart = -1 } = this.#currentResult ?? {}
      if (nextStart > 0) this.loadPage(nextStart)
    })
  }

  search(portalUrl: string, query: PortalQuery): void {
    this.#portalUrl = portalUrl
    this.#query = query
    this.loadPage(query.start ?? 1)
  }

  clear(): void {
    this.showResult(null)
    // Ignore the response to a search in progress.
    void this.load(
      () => {},
      () => {},
    )
  }

  private loadPage(start: number): void {
    void this.load(
      () => this.request(start),
      (result) => this.showResult(result),
    )
  }

  private async request(start: number): Promise<SearchResult<PortalItem>> {
    const portal = portalUtils.getPortal(this.#portalUrl)
    if (!portal) throw new Error(kestoNls.itemSelector.noPortal)
    return portal.queryItems({ ...this.#query, start })
  }

  private showResult(result: SearchResult<PortalItem> | null): void {
    this.#currentResult = result
    const { results = [], total = 0, start = 1, nextStart = -1 } = result ?? {}
    this.#items.replaceChildren(...results.map((item, index) => this.makeItem(item, !index)))
    this.#items.scrollTop = 0
    const { noItems, range } = kestoNls.itemSelector
    if (result && !results.length) this.#items.append(make('p', 'empty', { textContent: noItems }))

    this.attached('pagerNode').hidden = start === 1 && nextStart < 0
    setAriaDisabled(this.#previous, start === 1)
    setAriaDisabled(this.#next, nextStart < 0)
    const numbers = { first: start, last: start + results.length - 1, total }
    this.attached('rangeNode').textContent = lang.substitute(
      Object.fromEntries(Object.entries(numbers).map(([name, value]) => [name, localizeNumber(value)])),
      range,
    )
    this.emit('update')
  }

  private makeItem(item: PortalItem, isFirst: boolean): ItemNode {
    const { details, by } = kestoNls.itemSelector
    const { title, type, owner, modified } = item as PortalItem & { owner?: string; modified?: number }
    const node = Object.assign(make('div', 'item', { title }), { item })
    const selectButton = make('button', 'choose', {
      type: 'button',
      ariaPressed: 'false',
      tabIndex: isFirst ? 0 : -1,
    })
    selectButton.append(
      makeThumbnail(item),
      make('span', 'name', { dir: 'auto', textContent: title }),
      make('span', 'type', { dir: 'auto', textContent: owner ? lang.substitute({ type, owner }, by) : type }),
      make('span', 'date', { textContent: modified ? dateText(modified, 'dayShortMonthYear') : '' }),
    )
    const link = make('a', 'details', {
      href: portalUrlUtils.getItemDetailsPageUrl(this.#portalUrl, item.id),
      target: '_blank',
      rel: 'noopener noreferrer',
      textContent: details,
    })
    node.append(selectButton, link)
    this.onCreateItemContent?.(node, item)
    return node
  }

  /** Up and Down move to the item above or below. */
  private getKeySteps(): Record<string, number> {
    const columns = getComputedStyle(this.#items).gridTemplateColumns.split(' ').length
    const { ArrowDown, ArrowUp } = verticalArrows()
    return { ...horizontalArrows(), ArrowDown: ArrowDown! * columns, ArrowUp: ArrowUp! * columns }
  }
}

/** If an item has no image, or it can't be loaded, a text appears instead. */
function makeThumbnail({ thumbnailUrl }: PortalItem): HTMLElement {
  const makePlaceholder = () =>
    make('span', 'picture missing', { textContent: kestoNls.itemSelector.noThumbnail })
  if (!thumbnailUrl) return makePlaceholder()
  const image = make('img', 'picture', { alt: '', loading: 'lazy', src: addToken(thumbnailUrl) })
  image.addEventListener('error', () => image.replaceWith(makePlaceholder()), { once: true })
  return image
}
