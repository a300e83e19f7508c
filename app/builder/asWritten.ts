import onPage from 'kesto/utils/onPage'
import absolute from 'toolkit/absolute'

/** Properties that contain URLs. Texts in others, such as a value to search for, stay as they are. */
const ofAddresses = /(ur[li]|src|href|link|service|icon|image|picture|photo|thumbnail|logo)s?$/i

/**
 * Restores the URLs in settings to how they were written. Settings pages complete them for the server that they run on.
 * A new URL on that server becomes a path, so that it leads to the same service on any computer.
 * `bases` are the folders that relative URLs in the settings can refer to.
 */
export default function asWritten<T>(edited: T, before: unknown, bases: string[]): T {
  const written = new Map<string, string>()
  const note = (text: string) => {
    for (const base of bases) {
      const address = absolute(text, base)?.href
      if (address && !written.has(address)) written.set(address, text)
    }
    written.set(text, text)
    return text
  }
  replaceAddresses(before, note)
  return replaceAddresses(edited, (text) => written.get(text) ?? onPage(text)) as T
}

function replaceAddresses(value: unknown, replace: (text: string) => string, name = ''): unknown {
  if (typeof value === 'string') return value && ofAddresses.test(name) ? replace(value) : value
  if (Array.isArray(value)) return value.map((entry) => replaceAddresses(entry, replace, name))
  // The names in `attributes` are those of a record's fields.
  if (typeof value !== 'object' || value === null || name === 'attributes') return value
  const members = Object.entries(value).map(([key, member]) => [key, replaceAddresses(member, replace, key)])
  return Object.fromEntries(members)
}
