export interface SystemIds {
  /** The ID of a system whose text can't be used for calculations. */
  system?: number
  /** The ID of the underlying geographic system. Most texts name its datum, but not the conversion to WGS 84. */
  datum?: number
}

/** Reads the table of names in text definitions, and returns a function that finds the IDs for a text. */
export default function parseSystemNames(table: string): (text: string) => SystemIds {
  const ids = new Map<string, number>()
  for (const line of table.trim().split(/\r?\n/)) {
    const [id, ...names] = line.split(' ')
    for (const name of names) ids.set(name, Number(id))
  }
  const findId = (text: string, keyword: string, prefix = '') => {
    const [, name = ''] = new RegExp(`${keyword}\\s*\\[\\s*"([^"]*)"`, 'i').exec(text) ?? []
    return ids.get(prefix + normalizeName(name))
  }
  return (text) => {
    const system = findId(text, '^\\s*PROJCR?S', '*')
    if (system) return { system }
    // Some texts contain the conversion themselves.
    if (/TOWGS84/i.test(text)) return {}
    return { datum: findId(text, 'GEO[A-Z]*CR?S') ?? findId(text, 'DATUM') }
  }
}

function normalizeName(name: string): string {
  return name
    .replace(/^(GCS|D)_/i, '')
    .replace(/[^a-z0-9]/gi, '')
    .toLowerCase()
}
