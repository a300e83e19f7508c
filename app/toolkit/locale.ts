import decode from './decode'

/** The URL's parameters, read as the start scripts do: decoded first, then split at "=". */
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

export interface LocaleSources {
  query: Record<string, string | undefined>
  cookies: Record<string, string>
  browser: string
}

/**
 * Uses the first valid locale of these: from the URL, the builder's or application's cookie, the user's culture in the
 * portal, and the browser's language.
 */
export function selectLocale({ query, cookies, browser }: LocaleSources): string {
  const savedLocale = cookies[query['mode'] ? 'pfb_locale' : 'pfb_app_locale']
  const sources = [query['locale'], savedLocale, cultureOf(cookies['corvane_auth']), browser]
  return sources.map((source) => toLocale(source?.trim() ?? '')).find(Boolean) ?? 'en'
}

/**
 * In lower case and with current codes, such as "he" instead of "iw". The result becomes a CSS class and part of URLs.
 */
function toLocale(text: string): string | undefined {
  try {
    return Intl.getCanonicalLocales(text)[0]?.toLowerCase()
  } catch {
    return undefined
  }
}

/** The portal stores the signed-in user in a cookie of its own. */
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

/**
 * The page's cookies when it started. This module reads them because it is in a small file: browsers look up the line
 * that reads cookies, and parse the whole file again for that.
 */
export const cookies = readCookies(document.cookie)

/** The page's locale, in lower case. It is set before any module reads its texts. */
export const locale = {
  current: selectLocale({
    query: readQuery(location.search),
    cookies,
    browser: navigator.language,
  }),
}
