import onPage from 'kesto/utils/onPage'
import absolute from 'toolkit/absolute'

/** Members that hold addresses. What stands in any other, such as a value to search for, is meant as it is. */
const ofAddresses = /(ur[li]|src|href|link|service|icon|image|picture|photo|thumbnail|logo)s?$/i

/**
 * Settings that a page gives back, with the addresses as they were written before: pages complete them for the server
 * that they run on. A new one on that server becomes a path, which leads on any computer to the services there.
 *
 * `bases` are the folders that the settings' own files are looked for in.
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
  // A record's attributes bear the names of its fields.
  if (typeof value !== 'object' || value === null || name === 'attributes') return value
  const members = Object.entries(value).map(([key, member]) => [key, replaceAddresses(member, replace, key)])
  return Object.fromEntries(members)
}
