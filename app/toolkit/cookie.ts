import decode from './decode'

interface CookieOptions {
  /** Days from now, or a moment; without it the cookie goes with the browser's session. */
  expires?: number | Date
  path?: string
  domain?: string
  secure?: boolean
}

const day = 24 * 60 * 60 * 1000

/** The page's cookies, with names and values of any text. */
const cookie = {
  get(name: string): string | undefined {
    return cookie.getAll(name)[0]
  },

  /** Cookies of one name may be set for several paths; the nearest comes first. */
  getAll(name: string): string[] {
    return document.cookie
      .split(/;\s*/)
      .map((piece) => /^([^=]*)=?(.*)$/s.exec(piece)!)
      .filter(([piece, key]) => piece && decode(key!) === name)
      .map(([, , value]) => decode(value!))
  },

  set(name: string, value: string, { expires, path, domain, secure }: CookieOptions = {}): void {
    const end = typeof expires === 'number' ? new Date(Date.now() + expires * day) : expires
    const parts = [`${encodeURIComponent(name)}=${encodeURIComponent(value)}`]
    if (end) parts.push(`expires=${end.toUTCString()}`)
    if (path) parts.push(`path=${path}`)
    if (domain) parts.push(`domain=${domain}`)
    if (secure) parts.push('secure')
    // biome-ignore lint/suspicious/noDocumentCookie: cookieStore is missing on plain http pages
    document.cookie = parts.join(';')
  },

  /** Takes the path and domain that it was set with. */
  remove(name: string, options: Pick<CookieOptions, 'path' | 'domain'> = {}): void {
    cookie.set(name, '', { ...options, expires: new Date(0) })
  },
}

export default cookie
