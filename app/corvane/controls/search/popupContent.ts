import make from 'toolkit/make'
import jsapi from '../../nls/jsapi'
import { readCoordinates, swapCoordinates } from './coordinates'
import css from './css'
import type { BySource, SearchResult, SearchSource } from './types'

const texts = jsapi.widgets.Search.main

interface PopupContext {
  /** The ID of the block with the other results, and the prefix of the IDs in it. */
  id: string
  theme: string
  results: BySource<SearchResult> | null
  sources: SearchSource[]
  getLimit(source: SearchSource): number
}

/** The default content of the pop-up. Templates of sources can use the same attributes. */
export const contentTemplate = `
<div class="\${searchTheme}">
  <div class="\${searchMoreResults}" id="\${searchMoreResultsId}">
    <div class="\${searchMoreResultsItem}"><bdi>\${searchResult}</bdi></div>
    <div>\${searchMoreResultsHtml}</div>
  </div>
</div>`

/**
 * The selected result's attributes, and more that only templates see: they aren't enumerable, so that lists of
 * attributes contain only data. The attributes in `markup` are HTML.
 */
export function createPopupAttributes(selected: SearchResult, context: PopupContext) {
  const coordinates = createCoordinateItems(selected)
  const templateValues = {
    searchTheme: context.theme,
    searchResult: coordinates ?? selected.name,
    searchMoreResults: css.searchMoreResults,
    searchMoreResultsItem: css.searchMoreResultsItem,
    searchMoreResultsId: context.id,
    searchMoreResultsHtml: createOtherResults(selected, context),
  }
  const descriptors = Object.entries(templateValues).map(([name, value]) => [name, { value }])
  const attributes = Object.defineProperties(
    { ...selected.feature!.attributes },
    Object.fromEntries(descriptors),
  )
  return { attributes, markup: ['searchMoreResultsHtml', ...(coordinates ? ['searchResult'] : [])] }
}

/** Handles a click in the pop-up. Returns the result to select, or "switch" to swap the coordinates. */
export function handlePopupClick(
  target: Element,
  id: string,
): { sourceIndex: number; index: number } | 'switch' | null {
  const button = target.closest<HTMLElement>('button')
  const block = button?.closest(`#${CSS.escape(id)}`)
  if (!button || !block) return null
  if (button.dataset['switchCoordinates']) return 'switch'
  if (button.id === `${id}_show`) {
    const isShown = block.classList.toggle(css.searchShowMoreResults)
    button.textContent = isShown ? texts.hideMoreResults : texts.showMoreResults
    button.ariaExpanded = String(isShown)
  }
  const { sourceIndex, index } = button.dataset
  return index ? { sourceIndex: Number(sourceIndex), index: Number(index) } : null
}

function createCoordinateItems(selected: SearchResult): string | null {
  const pair = readCoordinates(selected)
  if (!pair) return null
  const current = createItem(texts.lonlat, make('span', '', { dir: 'ltr', textContent: pair.join(', ') }))
  const swapped = swapCoordinates(pair)?.join(', ')
  if (!swapped) return current.outerHTML
  const swapButton = createLinkButton(swapped)
  swapButton.dir = 'ltr'
  swapButton.dataset['switchCoordinates'] = swapped
  return current.outerHTML + createItem(texts.reverseLonLatHeader, swapButton).outerHTML
}

function createItem(header: string, content: HTMLElement): HTMLElement {
  const item = make('div', css.searchMoreResultsItem)
  item.append(make('div', css.latLonHeader, { textContent: header }), content)
  return item
}

function createOtherResults(
  selected: SearchResult,
  { id, results, sources, getLimit }: PopupContext,
): string {
  const list = make('div', '', { id: `${id}_list` })
  const entries = Object.entries(results ?? {})
  for (const [key, all] of entries) {
    const source = sources[Number(key)] ?? {}
    const items = all.slice(0, getLimit(source)).flatMap((result, index) => {
      if (result === selected) return []
      const item = make('li')
      const button = createLinkButton(result.name || texts.untitled)
      Object.assign(button.dataset, { index, sourceIndex: key })
      item.append(button)
      return [item]
    })
    if (!items.length) continue
    if (entries.length > 1)
      list.append(make('div', css.searchMoreResultsListHeader, { textContent: source.name ?? '' }))
    const group = make('ul')
    group.append(...items)
    list.append(group)
  }
  if (!list.firstChild) return ''
  const toggleButton = createLinkButton(texts.showMoreResults)
  Object.assign(toggleButton, { id: `${id}_show`, ariaExpanded: 'false' })
  const [item, moreResults] = [make('div', css.searchMoreResultsItem), make('div', css.searchMoreResultsList)]
  item.append(toggleButton)
  moreResults.append(list)
  return item.outerHTML + moreResults.outerHTML
}

function createLinkButton(textContent: string): HTMLButtonElement {
  return make('button', 'searchLink', { type: 'button', textContent })
}
