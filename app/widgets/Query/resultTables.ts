import make from 'toolkit/make'
import type { RelatedGroup, Row } from './describeResult'

/** A table with one row for each label and its value. */
export function createTable(className: string, rows: Row[], colon = '', showsImages = false): HTMLElement {
  const table = make('table', className)
  for (const row of rows) {
    const tableRow = table.insertRow()
    const name = make('th', 'attr-name', { scope: 'row' })
    name.append(make('bdi', '', { textContent: row.label }), colon)
    const value = make('td', 'attr-value')
    value.append(textOrLink(row, showsImages))
    tableRow.append(name, value)
  }
  return table
}

/** Numbered tables, one for each related record. */
export function createRelatedTables(group: RelatedGroup, colon = ''): HTMLElement[] {
  return group
    .readRecords()
    .flatMap((rows, index) => [
      make('p', 'related-number', { textContent: String(index + 1) }),
      createTable('related-attributes', rows, colon),
    ])
}

function textOrLink({ text, url, isImage }: Row, showsImages: boolean): HTMLElement {
  if (!url) return make('bdi', '', { textContent: text })
  if (isImage && showsImages) return make('img', '', { src: url, alt: text })
  return make('a', '', { href: url, target: '_blank', rel: 'noopener noreferrer', textContent: url })
}
