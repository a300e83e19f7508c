type Parameters = Record<string, unknown>

/**
 * Converts a request's parameters to text. Null and undefined are left out, records are sent as JSON (created by their
 * own `toJson` if they have one), and lists of simple values are joined with commas.
 */
export function encodeParameters(content: Parameters | null | undefined): URLSearchParams {
  const encoded = new URLSearchParams()
  for (const [name, value] of Object.entries(content ?? {})) {
    if (value != null) encoded.set(name, encodeValue(value))
  }
  return encoded
}

export function encodeValue(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value)
  if (value instanceof Date) return String(value.getTime())
  if (Array.isArray(value) && value.every((part) => typeof part !== 'object')) return value.join(',')
  return JSON.stringify(toPlainJson(value))
}

/** Uses `toJson` for objects inside a record, too. */
export function toPlainJson(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Date) return value.getTime()
  if ('toJson' in value && typeof value.toJson === 'function') return toPlainJson(value.toJson())
  if (Array.isArray(value)) return value.map(toPlainJson)
  return Object.fromEntries(Object.entries(value).map(([name, entry]) => [name, toPlainJson(entry)]))
}

/** Adds parameters to a URL. They replace existing ones with the same names. */
export function withParameters(url: string, content: Parameters | URLSearchParams): string {
  const added = content instanceof URLSearchParams ? content : encodeParameters(content)
  const { path, query } = splitQuery(url, added)
  const combined = [query, added.toString()].filter(Boolean).join('&')
  return combined ? `${path}?${combined}` : path
}

/** Splits a URL into its path and query. Parameters that are also in `content` are left out. */
export function splitQuery(url: string, content: URLSearchParams): { path: string; query: string } {
  const withoutHash = url.replace(/#.*$/s, '')
  const queryStart = withoutHash.indexOf('?')
  if (queryStart < 0) return { path: withoutHash, query: '' }
  const query = withoutHash
    .slice(queryStart + 1)
    .split('&')
    .filter((pair) => pair && ![...new URLSearchParams(pair).keys()].some((name) => content.has(name)))
    .join('&')
  return { path: withoutHash.slice(0, queryStart), query }
}
