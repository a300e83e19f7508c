import make from 'toolkit/make'
import jsapi from '../../nls/jsapi'
import css from './css'
import type { AnySuggestion, BySource, SearchSource, SourceIndex } from './types'

const texts = jsapi.widgets.Search.main

export function nameOfSuggestion(suggestion: AnySuggestion): string {
  return 'text' in suggestion ? suggestion.text : suggestion.name
}

/** A text with every part of it that was typed in bold. */
export function marked(text: string, typed: string): (Node | string)[] {
  const wanted = typed.trim()
  if (!wanted) return [text]
  const pattern = new RegExp(`(${wanted.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&')})`, 'giu')
  return text
    .split(pattern)
    .map((part, index) => (index % 2 ? make('strong', '', { textContent: part }) : part))
    .filter((part) => part !== '')
}

interface SuggestionSetting {
  /** What the options' ids begin with. */
  id: string
  sources: SearchSource[]
  hasHeaders: boolean
  /** What each of them is: an option of a list, if nothing else is named. */
  role?: 'option' | 'menuitem'
  limitOf(source: SearchSource): number
}

/** Suggestions or results to choose from, under the names of their sources where there are several. */
export function suggestionGroups(
  suggestions: BySource<AnySuggestion>,
  typed: string,
  { id, sources, hasHeaders, role = 'option', limitOf }: SuggestionSetting,
): HTMLElement[] {
  return Object.entries(suggestions).flatMap(([key, list]) => {
    const source = sources[Number(key)]
    if (!source || !list.length) return []
    const options = list.slice(0, limitOf(source)).map((suggestion, index) => {
      const option = make('li', '', { id: `${id}_${key}_${index}`, role })
      if (role === 'option') option.ariaSelected = 'false'
      Object.assign(option.dataset, { index, sourceIndex: key })
      const name = make('bdi')
      name.append(...marked(nameOfSuggestion(suggestion) || texts.untitled, typed))
      option.append(name)
      return option
    })
    const group = make('ul', '', { role: 'group', ariaLabel: source.name ?? '' })
    group.append(...options)
    if (!hasHeaders) return [group]
    // The group has the name already.
    const header = make('div', css.searchMenuHeader, { textContent: source.name ?? '', ariaHidden: 'true' })
    return [header, group]
  })
}

/** All sources to choose from, the active one marked. */
export function sourceItems(sources: SearchSource[], active: SourceIndex, hasAll: boolean): HTMLElement {
  const item = (index: SourceIndex, textContent: string) => {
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
  if (hasAll) list.append(item('all', texts.all))
  list.append(...sources.map(({ name }, index) => item(index, name || texts.untitled)))
  return list
}

/** What to say when nothing was found, or nothing was searched for. */
export function noResults(text?: string): HTMLElement[] {
  const header = make('div', css.searchNoResultsHeader, { textContent: texts.noResults })
  // A place was searched, which has no text.
  if (text === undefined) return [header]
  if (text.trim()) {
    const textContent = texts.noResultsFound.replace('${value}', () => `"${text}"`)
    return [header, make('div', css.searchNoResultsText, { textContent })]
  }
  const icon = make('span', css.searchNoValueIcon, { ariaHidden: 'true' })
  return [icon, make('span', css.searchNoValueText, { textContent: texts.emptyValue })]
}

/** Names the sources that gave no answer. */
export function failureNote(errors: Record<number, Error>, sources: SearchSource[]): HTMLElement {
  const note = make('div', 'searchFailures')
  for (const index of Object.keys(errors)) {
    const name = sources[Number(index)]?.name || texts.untitled
    const named = texts.noAnswer.replace('${name}', () => name)
    // The only one may have a whole description for its name.
    note.append(make('p', '', { textContent: sources.length > 1 ? named : texts.searchNoAnswer }))
  }
  return note
}
