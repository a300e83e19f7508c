import make from 'toolkit/make'
import jsapi from '../../nls/jsapi'
import { coordinatesOf, switched } from './coordinates'
import css from './css'
import type { BySource, SearchResult, SearchSource } from './types'

const texts = jsapi.widgets.Search.main

interface Found {
  /** Of the block with the other results, and the beginning of the ids in it. */
  id: string
  theme: string
  results: BySource<SearchResult> | null
  sources: SearchSource[]
  limitOf(source: SearchSource): number
  choose(result: SearchResult): void
  /** Takes the coordinates of the chosen result the other way round. */
  switchCoordinates(): void
}

/** What the pop-up tells of a result: its name, and what else was found. */
export default function popupContent(chosen: SearchResult, found: Found): HTMLElement {
  const content = make('div', found.theme)
  const block = make('div', css.searchMoreResults, { id: found.id })
  block.append(...nameItems(chosen, found), ...otherResults(chosen, found, block))
  content.append(block)
  return content
}

function nameItems(chosen: SearchResult, { switchCoordinates }: Found): HTMLElement[] {
  const pair = coordinatesOf(chosen)
  if (!pair) {
    const item = make('div', css.searchMoreResultsItem)
    item.append(make('bdi', '', { textContent: chosen.name }))
    return [item]
  }
  const taken = headedItem(texts.lonlat, pair.join(', '))
  const other = switched(pair)?.join(', ')
  if (!other) return [taken]
  const offer = headedItem(texts.reverseLonLatHeader, link(other, switchCoordinates))
  offer.querySelector('button')!.dataset['switchCoordinates'] = other
  return [taken, offer]
}

function headedItem(header: string, content: HTMLElement | string): HTMLElement {
  const item = make('div', css.searchMoreResultsItem)
  item.append(make('div', css.latLonHeader, { textContent: header }), content)
  return item
}

function otherResults(chosen: SearchResult, found: Found, block: HTMLElement): HTMLElement[] {
  const { id, results, sources, limitOf, choose } = found
  const list = make('div', '', { id: `${id}_list` })
  const answered = Object.entries(results ?? {})
  for (const [key, all] of answered) {
    const source = sources[Number(key)] ?? {}
    const items = all.slice(0, limitOf(source)).flatMap((result, index) => {
      if (result === chosen) return []
      const item = make('li')
      const choice = link(result.name || texts.untitled, () => choose(result))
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
  if (!list.firstChild) return []
  const show = link(texts.showMoreResults, () => {
    const isShown = block.classList.toggle(css.searchShowMoreResults)
    show.textContent = isShown ? texts.hideMoreResults : texts.showMoreResults
    show.ariaExpanded = String(isShown)
  })
  Object.assign(show, { id: `${id}_show`, ariaExpanded: 'false' })
  const [item, rest] = [make('div', css.searchMoreResultsItem), make('div', css.searchMoreResultsList)]
  item.append(show)
  rest.append(list)
  return [item, rest]
}

function link(textContent: string, follow: () => void): HTMLButtonElement {
  const button = make('button', 'searchLink', { type: 'button', textContent })
  button.addEventListener('click', follow)
  return button
}
