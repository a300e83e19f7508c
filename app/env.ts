import decode from 'toolkit/decode'

/** Where the page is, and what its address and cookies say: the first thing that runs. */

/** The address's parameters as the start scripts read them: decoded first, then cut at "=". */
export function readQuery(search: string): Record<string, string | undefined> {
  const record: Record<string, string | undefined> = {}
  for (const piece of search.replace(/^\?/, '').split('&')) {
    if (!piece) continue
    const [name, value] = decode(piece).split('=')
    record[name!] = value
  }
  return record
}

export function readCookies(text: string): Record<string, string> {
  const record: Record<string, string> = {}
  for (const piece of text.split(';')) {
    const [name, value] = piece.split('=')
    if (value !== undefined) record[name!.trim()] = value
  }
  return record
}

/** The folder that the page lies in; none for an address that names neither a folder nor a page. */
export function folderOf(pathname: string): string | false {
  if (pathname === '' || pathname.endsWith('/')) return pathname || '/'
  const last = pathname.slice(pathname.lastIndexOf('/') + 1)
  return /\.(html|aspx|jsp|php)$/.test(last) ? pathname.slice(0, -last.length) : false
}

export function _setRTL(locale: string): void {
  const language = locale.split('-')[0]!
  const isRightToLeft = language === 'ar' || language === 'he'
  const root = document.documentElement
  root.dir = isRightToLeft ? 'rtl' : 'ltr'
  root.lang = locale
  root.classList.add(
    ...(isRightToLeft ? ['corvaneRtl', 'kesto-rtl'] : ['corvaneLtr', 'kesto-ltr']),
    locale,
    language,
  )
  globalThis.isRTL = isRightToLeft
}

export interface LocaleSources {
  query: Record<string, string | undefined>
  cookies: Record<string, string>
  browser: string
}

/** The address wins, then the builder's or the application's cookie, the user's culture, the browser's language. */
export function chooseLocale({ query, cookies, browser }: LocaleSources): string {
  const chosen = cookies[query['mode'] ? 'pfb_locale' : 'pfb_app_locale']
  const sources = [query['locale'], chosen, cultureOf(cookies['corvane_auth']), browser]
  return (
    sources.map((source) => source?.trim().toLowerCase()).find((source) => source && isLocale(source)) ?? 'en'
  )
}

/** It becomes a style class and part of addresses. */
function isLocale(text: string): boolean {
  return /^[a-z]{2,8}(-[a-z\d]{1,8})*$/.test(text)
}

/** The portal keeps its signed-in user in a cookie of its own. */
function cultureOf(cookie: string | undefined): string | undefined {
  if (!cookie) return undefined
  try {
    const culture = JSON.parse(unescapeText(cookie)).culture
    return typeof culture === 'string' ? culture : undefined
  } catch {
    return undefined
  }
}

/** The portal writes "%E9" for "é" and "%u0142" for "ł". */
function unescapeText(text: string): string {
  return text.replace(/%u([\da-f]{4})|%([\da-f]{2})/gi, (_, long: string, short: string) =>
    String.fromCharCode(Number.parseInt(long ?? short, 16)),
  )
}

/** Every browser that the application runs in has what the shims used to bring. */
function _loadPolyfills(_prePath: string, callback: () => void): void {
  callback()
}

globalThis.queryObject = readQuery(location.search)
globalThis.allCookies = readCookies(document.cookie)
globalThis.path = folderOf(location.pathname)
// The map interface is part of the application; the name stays for widgets that read pictures beside it.
globalThis.apiUrl = new URL('./', document.baseURI).href
globalThis.appInfo = { isRunInPortal: !globalThis.isKV, appPath: globalThis.path || '', isRunInMobile: false }
Object.assign(globalThis, { _setRTL, _loadPolyfills })
