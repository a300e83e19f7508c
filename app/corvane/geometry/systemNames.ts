export interface Named {
  /** The id of a system whose text can't be computed with. */
  system?: number
  /** That of the geographic system below any other: a text calls its datum by name and doesn't say where that is. */
  datum?: number
}

/** Reads the table of the names in texts, and finds by it what a text speaks of. */
export default function systemNames(table: string): (text: string) => Named {
  const ids = new Map<string, number>()
  for (const line of table.trim().split(/\r?\n/)) {
    const [id, ...names] = line.split(' ')
    for (const name of names) ids.set(name, Number(id))
  }
  const idOf = (text: string, keyword: string, mark = '') => {
    const [, name = ''] = new RegExp(`${keyword}\\s*\\[\\s*"([^"]*)"`, 'i').exec(text) ?? []
    return ids.get(mark + plain(name))
  }
  return (text) => {
    const system = idOf(text, '^\\s*PROJCR?S', '*')
    if (system) return { system }
    // Some tell the way themselves.
    if (/TOWGS84/i.test(text)) return {}
    return { datum: idOf(text, 'GEO[A-Z]*CR?S') ?? idOf(text, 'DATUM') }
  }
}

function plain(name: string): string {
  return name
    .replace(/^(GCS|D)_/i, '')
    .replace(/[^a-z0-9]/gi, '')
    .toLowerCase()
}
