import isRightToLeft from 'rules/texts/isRightToLeft'
import appUrl from 'toolkit/appUrl'
import { cookies, readQuery } from 'toolkit/locale'

/** Reads the page's URL and cookies, before anything else runs. */

/**
 * The folder that the page is in, or false if the URL names neither a folder nor a page. It starts with only one slash:
 * with two, a URL that begins with it would lead to another server.
 */
export function getFolder(url: string): string | false {
  const pathname = url.replace(/^\/+/, '/')
  if (pathname === '' || pathname.endsWith('/')) return pathname || '/'
  const fileName = pathname.slice(pathname.lastIndexOf('/') + 1)
  return /\.(html|aspx|jsp|php)$/.test(fileName) ? pathname.slice(0, -fileName.length) : false
}

export function _setRTL(locale: string): void {
  const language = locale.split('-')[0]!
  const isRTL = isRightToLeft(language)
  const root = document.documentElement
  root.dir = isRTL ? 'rtl' : 'ltr'
  root.lang = locale
  root.classList.add(...(isRTL ? ['corvaneRtl', 'kesto-rtl'] : ['corvaneLtr', 'kesto-ltr']), locale, language)
  globalThis.isRTL = isRTL
}

/** All supported browsers already have what the polyfills provided. */
function _loadPolyfills(_prePath: string, callback: () => void): void {
  callback()
}

globalThis.queryObject = readQuery(location.search)
globalThis.allCookies = cookies
globalThis.path = getFolder(location.pathname)
// The map interface is part of the application. The name stays for widgets that load images relative to it.
globalThis.apiUrl = appUrl('./')
globalThis.appInfo = { isRunInPortal: !globalThis.isKV, appPath: globalThis.path || '', isRunInMobile: false }
Object.assign(globalThis, { _setRTL, _loadPolyfills })
