type Parameters = Record<string, unknown>

/**
 * A request's parameters as texts: what isn't set is left out, records go as JSON (in the form that their own
 * `toJson` gives), lists of plain values joined by commas.
 */
export function encodeParameters(content: Parameters | null | undefined): URLSearchParams {
  const encoded = new URLSearchParams()
  for (const [name, value] of Object.entries(content ?? {})) {
    if (value != null) encoded.set(name, textOf(value))
  }
  return encoded
}

export function textOf(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value)
  if (value instanceof Date) return String(value.getTime())
  if (Array.isArray(value) && value.every((part) => typeof part !== 'object')) return value.join(',')
  return JSON.stringify(plain(value))
}

/** Objects within a record take the form of their `toJson` too. */
export function plain(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Date) return value.getTime()
  if ('toJson' in value && typeof value.toJson === 'function') return plain(value.toJson())
  if (Array.isArray(value)) return value.map(plain)
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, plain(part)]))
}

/** The address with further parameters, which win over its own of the same names. */
export function withParameters(url: string, content: Parameters | URLSearchParams): string {
  const added = content instanceof URLSearchParams ? content : encodeParameters(content)
  const { path, query } = ownQuery(url, added)
  const all = [query, added.toString()].filter(Boolean).join('&')
  return all ? `${path}?${all}` : path
}

/** The address's own parameters, but those that `content` gives anew. */
export function ownQuery(url: string, content: URLSearchParams): { path: string; query: string } {
  const withoutHash = url.replace(/#.*$/s, '')
  const at = withoutHash.indexOf('?')
  if (at < 0) return { path: withoutHash, query: '' }
  const query = withoutHash
    .slice(at + 1)
    .split('&')
    .filter((pair) => pair && ![...new URLSearchParams(pair).keys()].some((name) => content.has(name)))
    .join('&')
  return { path: withoutHash.slice(0, at), query }
}
