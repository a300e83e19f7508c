import isRightToLeft from 'rules/texts/isRightToLeft'
import appUrl from 'toolkit/appUrl'
import { cookies, readQuery } from 'toolkit/locale'

/** Where the page is, and what its address and cookies say: the first thing that runs. */

/**
 * The folder that the page lies in; none for an address that names neither a folder nor a page. Two strokes at its
 * beginning would make another server's address of what is put behind it.
 */
export function folderOf(address: string): string | false {
  const pathname = address.replace(/^\/+/, '/')
  if (pathname === '' || pathname.endsWith('/')) return pathname || '/'
  const last = pathname.slice(pathname.lastIndexOf('/') + 1)
  return /\.(html|aspx|jsp|php)$/.test(last) ? pathname.slice(0, -last.length) : false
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

/** Every browser that the application runs in has what the shims used to bring. */
function _loadPolyfills(_prePath: string, callback: () => void): void {
  callback()
}

globalThis.queryObject = readQuery(location.search)
globalThis.allCookies = cookies
globalThis.path = folderOf(location.pathname)
// The map interface is part of the application; the name stays for widgets that read pictures beside it.
globalThis.apiUrl = appUrl('./')
globalThis.appInfo = { isRunInPortal: !globalThis.isKV, appPath: globalThis.path || '', isRunInMobile: false }
Object.assign(globalThis, { _setRTL, _loadPolyfills })
