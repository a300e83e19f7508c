import decode from './decode'

interface CookieOptions {
  /** Days from now, or a date. Without it, the cookie ends with the browser session. */
  expires?: number | Date
  path?: string
  domain?: string
  secure?: boolean
}

const day = 24 * 60 * 60 * 1000

/** Reads and writes the page's cookies. Names and values can contain any characters. */
const cookie = {
  get(name: string): string | undefined {
    return cookie.getAll(name)[0]
  },

  /** Several paths can have a cookie of the same name; the most specific path comes first. */
  getAll(name: string): string[] {
    return document.cookie
      .split(/;\s*/)
      .map((piece) => /^([^=]*)=?(.*)$/s.exec(piece)!)
      .filter(([piece, key]) => piece && decode(key!) === name)
      .map(([, , value]) => decode(value!))
  },

  set(name: string, value: string, { expires, path, domain, secure }: CookieOptions = {}): void {
    const expirationDate = typeof expires === 'number' ? new Date(Date.now() + expires * day) : expires
    const parts = [`${encodeURIComponent(name)}=${encodeURIComponent(value)}`]
    if (expirationDate) parts.push(`expires=${expirationDate.toUTCString()}`)
    if (path) parts.push(`path=${path}`)
    if (domain) parts.push(`domain=${domain}`)
    if (secure) parts.push('secure')
    // biome-ignore lint/suspicious/noDocumentCookie: cookieStore is missing on plain http pages
    document.cookie = parts.join(';')
  },

  /** Needs the path and domain that the cookie was set with. */
  remove(name: string, options: Pick<CookieOptions, 'path' | 'domain'> = {}): void {
    cookie.set(name, '', { ...options, expires: new Date(0) })
  },
}

export default cookie
