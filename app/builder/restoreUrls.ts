import removeOwnHost from 'kesto/utils/removeOwnHost'
import parseUrl from 'toolkit/parseUrl'

/** Properties that contain URLs. Texts in others, such as a value to search for, stay as they are. */
const urlKeys = /(ur[li]|src|href|link|service|icon|image|picture|photo|thumbnail|logo)s?$/i

/**
 * Restores the URLs in settings to how they were written. Settings pages complete them for the server that they run on.
 * A new URL on that server becomes a path, so that it leads to the same service on any computer.
 * `bases` are the folders that relative URLs in the settings can refer to.
 */
export default function restoreUrls<T>(edited: T, before: unknown, bases: string[]): T {
  const writtenUrls = new Map<string, string>()
  const remember = (text: string) => {
    for (const base of bases) {
      const url = parseUrl(text, base)?.href
      if (url && !writtenUrls.has(url)) writtenUrls.set(url, text)
    }
    writtenUrls.set(text, text)
    return text
  }
  replaceUrls(before, remember)
  return replaceUrls(edited, (text) => writtenUrls.get(text) ?? removeOwnHost(text)) as T
}

function replaceUrls(value: unknown, replace: (text: string) => string, name = ''): unknown {
  if (typeof value === 'string') return value && urlKeys.test(name) ? replace(value) : value
  if (Array.isArray(value)) return value.map((entry) => replaceUrls(entry, replace, name))
  // The names in `attributes` are those of a record's fields.
  if (typeof value !== 'object' || value === null || name === 'attributes') return value
  const members = Object.entries(value).map(([key, member]) => [key, replaceUrls(member, replace, key)])
  return Object.fromEntries(members)
}
