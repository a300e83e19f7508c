import onPage from 'kesto/utils/onPage'

/**
 * Settings that a page gives back, with the addresses as they were written before: pages complete them for the server
 * that they run on. A new one on that server becomes a path, which leads on any computer to the services there.
 *
 * `bases` are the folders that the settings' own files are looked for in.
 */
export default function asWritten<T>(edited: T, before: unknown, bases: string[]): T {
  const written = new Map<string, string>()
  note(before, bases, written)
  return restore(edited, written) as T
}

function note(value: unknown, bases: string[], written: Map<string, string>): void {
  if (typeof value === 'object' && value !== null) {
    for (const member of Object.values(value)) note(member, bases, written)
  } else if (typeof value === 'string' && /^[^\s<>]+[/.][^\s<>]+$/.test(value)) {
    for (const base of bases) {
      const address = URL.parse(value, base)?.href
      if (address && !written.has(address)) written.set(address, value)
    }
    written.set(value, value)
  }
}

function restore(value: unknown, written: Map<string, string>): unknown {
  if (typeof value === 'string') return written.get(value) ?? onPage(value)
  if (Array.isArray(value)) return value.map((entry) => restore(entry, written))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, restore(member, written)]))
}
