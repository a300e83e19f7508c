export interface SortEntry {
  name: string
  descending: boolean
}

/** Reads an entry of a sort order, such as "NAME" or "Number of trees DESC". */
export default function readSortEntry(entry: string): SortEntry {
  const text = entry.trim()
  const [direction = ''] = /\s(?:asc|desc)$/i.exec(text) ?? []
  const name = text.slice(0, text.length - direction.length).trimEnd()
  return {
    name: name.replace(/^"(.*)"$/s, (_, inner) => inner.replaceAll('""', '"')),
    descending: /desc/i.test(direction),
  }
}
