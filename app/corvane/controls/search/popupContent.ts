import make from 'toolkit/make'
import jsapi from '../../nls/jsapi'
import { coordinatesOf, switched } from './coordinates'
import css from './css'
import type { BySource, SearchResult, SearchSource } from './types'

const texts = jsapi.widgets.Search.main

interface Found {
  /** The ID of the block with the other results, and the prefix of the IDs in it. */
  id: string
  theme: string
  results: BySource<SearchResult> | null
  sources: SearchSource[]
  limitOf(source: SearchSource): number
}

/** The default content of the pop-up. Templates of sources can use the same attributes. */
export const content = `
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
export function popupAttributes(chosen: SearchResult, found: Found) {
  const coordinates = coordinateItems(chosen)
  const told = {
    searchTheme: found.theme,
    searchResult: coordinates ?? chosen.name,
    searchMoreResults: css.searchMoreResults,
    searchMoreResultsItem: css.searchMoreResultsItem,
    searchMoreResultsId: found.id,
    searchMoreResultsHtml: otherResults(chosen, found),
  }
  const hidden = Object.entries(told).map(([name, value]) => [name, { value }])
  const attributes = Object.defineProperties({ ...chosen.feature!.attributes }, Object.fromEntries(hidden))
  return { attributes, markup: ['searchMoreResultsHtml', ...(coordinates ? ['searchResult'] : [])] }
}

/** Handles a click in the pop-up. Returns the result to select, or "switch" to swap the coordinates. */
export function pressed(
  target: Element,
  id: string,
): { sourceIndex: number; index: number } | 'switch' | null {
  const link = target.closest<HTMLElement>('button')
  const block = link?.closest(`#${CSS.escape(id)}`)
  if (!link || !block) return null
  if (link.dataset['switchCoordinates']) return 'switch'
  if (link.id === `${id}_show`) {
    const isShown = block.classList.toggle(css.searchShowMoreResults)
    link.textContent = isShown ? texts.hideMoreResults : texts.showMoreResults
    link.ariaExpanded = String(isShown)
  }
  const { sourceIndex, index } = link.dataset
  return index ? { sourceIndex: Number(sourceIndex), index: Number(index) } : null
}

function coordinateItems(chosen: SearchResult): string | null {
  const pair = coordinatesOf(chosen)
  if (!pair) return null
  const taken = headedItem(texts.lonlat, make('span', '', { dir: 'ltr', textContent: pair.join(', ') }))
  const other = switched(pair)?.join(', ')
  if (!other) return taken.outerHTML
  const offer = link(other)
  offer.dir = 'ltr'
  offer.dataset['switchCoordinates'] = other
  return taken.outerHTML + headedItem(texts.reverseLonLatHeader, offer).outerHTML
}

function headedItem(header: string, content: HTMLElement): HTMLElement {
  const item = make('div', css.searchMoreResultsItem)
  item.append(make('div', css.latLonHeader, { textContent: header }), content)
  return item
}

function otherResults(chosen: SearchResult, { id, results, sources, limitOf }: Found): string {
  const list = make('div', '', { id: `${id}_list` })
  const answered = Object.entries(results ?? {})
  for (const [key, all] of answered) {
    const source = sources[Number(key)] ?? {}
    const items = all.slice(0, limitOf(source)).flatMap((result, index) => {
      if (result === chosen) return []
      const item = make('li')
      const choice = link(result.name || texts.untitled)
      Object.assign(choice.dataset, { index, sourceIndex: key })
      item.append(choice)
      return [item]
    })
    if (!items.length) continue
    if (answered.length > 1)
      list.append(make('div', css.searchMoreResultsListHeader, { textContent: source.name ?? '' }))
    const group = make('ul')
    group.append(...items)
    list.append(group)
  }
  if (!list.firstChild) return ''
  const show = link(texts.showMoreResults)
  Object.assign(show, { id: `${id}_show`, ariaExpanded: 'false' })
  const [item, rest] = [make('div', css.searchMoreResultsItem), make('div', css.searchMoreResultsList)]
  item.append(show)
  rest.append(list)
  return item.outerHTML + rest.outerHTML
}

function link(textContent: string): HTMLButtonElement {
  return make('button', 'searchLink', { type: 'button', textContent })
}
