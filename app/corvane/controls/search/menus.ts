import make from 'toolkit/make'
import jsapi from '../../nls/jsapi'
import css from './css'
import type { AnySuggestion, BySource, SearchSource, SourceIndex } from './types'

const texts = jsapi.widgets.Search.main

export function getSuggestionName(suggestion: AnySuggestion): string {
  return 'text' in suggestion ? suggestion.text : suggestion.name
}

/** Splits a text so that everything the user typed is bold. */
export function highlightMatches(text: string, typed: string): (Node | string)[] {
  const query = typed.trim()
  if (!query) return [text]
  const pattern = new RegExp(`(${query.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&')})`, 'giu')
  return text
    .split(pattern)
    .map((part, index) => (index % 2 ? make('strong', '', { textContent: part }) : part))
    .filter((part) => part !== '')
}

interface GroupOptions {
  /** The prefix of the items' IDs. */
  id: string
  sources: SearchSource[]
  hasHeaders: boolean
  /** The ARIA role of the items. */
  role?: 'option' | 'menuitem'
  getLimit(source: SearchSource): number
}

/** A list of suggestions or results for each source, below the source's name if `hasHeaders`. */
export function createSuggestionGroups(
  suggestions: BySource<AnySuggestion>,
  typed: string,
  { id, sources, hasHeaders, role = 'option', getLimit }: GroupOptions,
): HTMLElement[] {
  return Object.entries(suggestions).flatMap(([key, list]) => {
    const source = sources[Number(key)]
    if (!source || !list.length) return []
    const options = list.slice(0, getLimit(source)).map((suggestion, index) => {
      const option = make('li', '', { id: `${id}_${key}_${index}`, role })
      if (role === 'option') option.ariaSelected = 'false'
      Object.assign(option.dataset, { index, sourceIndex: key })
      const nameNode = make('bdi')
      nameNode.append(...highlightMatches(getSuggestionName(suggestion) || texts.untitled, typed))
      option.append(nameNode)
      return option
    })
    const group = make('ul', '', { role: 'group', ariaLabel: source.name ?? '' })
    group.append(...options)
    if (!hasHeaders) return [group]
    // Screen readers already get the name from the group.
    const header = make('div', css.searchMenuHeader, { textContent: source.name ?? '', ariaHidden: 'true' })
    return [header, group]
  })
}

/** The menu of sources, with the active one checked. */
export function createSourceMenu(sources: SearchSource[], active: SourceIndex, hasAll: boolean): HTMLElement {
  const createItem = (index: SourceIndex, textContent: string) => {
    const isActive = index === active
    const node = make('li', isActive ? css.activeSource : '', {
      role: 'menuitemradio',
      ariaChecked: String(isActive),
      tabIndex: 0,
      textContent,
    })
    node.dataset['index'] = String(index)
    return node
  }
  const list = make('ul', '', { role: 'menu', ariaLabel: texts.searchIn })
  if (hasAll) list.append(createItem('all', texts.all))
  list.append(...sources.map(({ name }, index) => createItem(index, name || texts.untitled)))
  return list
}

/** The message if nothing was found or the box was empty. */
export function createNoResults(text?: string): HTMLElement[] {
  const header = make('div', css.searchNoResultsHeader, { textContent: texts.noResults })
  // The search was for a location, not for text.
  if (text === undefined) return [header]
  if (text.trim()) {
    const textContent = texts.noResultsFound.replace('${value}', () => `"${text}"`)
    return [header, make('div', css.searchNoResultsText, { textContent })]
  }
  const icon = make('span', css.searchNoValueIcon, { ariaHidden: 'true' })
  return [icon, make('span', css.searchNoValueText, { textContent: texts.emptyValue })]
}

/** Lists the sources that failed. */
export function createFailureNote(errors: Record<number, Error>, sources: SearchSource[]): HTMLElement {
  const note = make('div', 'searchFailures')
  for (const index of Object.keys(errors)) {
    const name = sources[Number(index)]?.name || texts.untitled
    const message = texts.noAnswer.replace('${name}', () => name)
    // If there is only one source, its name may be a long description, so leave it out.
    note.append(make('p', '', { textContent: sources.length > 1 ? message : texts.searchNoAnswer }))
  }
  return note
}
