import make from 'toolkit/make'
import type { RelatedGroup, Row } from './describeResult'

/** A table with one row for each label and its value. */
export function tableOf(className: string, rows: Row[], colon = '', withPictures = false): HTMLElement {
  const table = make('table', className)
  for (const row of rows) {
    const line = table.insertRow()
    const name = make('th', 'attr-name', { scope: 'row' })
    name.append(make('bdi', '', { textContent: row.label }), colon)
    const value = make('td', 'attr-value')
    value.append(textOrLink(row, withPictures))
    line.append(name, value)
  }
  return table
}

/** Numbered tables, one for each related record. */
export function recordsOf(group: RelatedGroup, colon = ''): HTMLElement[] {
  return group
    .readRecords()
    .flatMap((rows, index) => [
      make('p', 'related-number', { textContent: String(index + 1) }),
      tableOf('related-attributes', rows, colon),
    ])
}

function textOrLink({ text, address, isPicture }: Row, withPictures: boolean): HTMLElement {
  if (!address) return make('bdi', '', { textContent: text })
  if (isPicture && withPictures) return make('img', '', { src: address, alt: text })
  return make('a', '', { href: address, target: '_blank', rel: 'noopener noreferrer', textContent: address })
}
