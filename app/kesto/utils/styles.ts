import { withLoadTimeout } from 'toolkit/registry'
import { loadStyleText } from '../modules'
import { toUrl } from './manifest'

/**
 * Adds a style sheet to the page: as text if the build contains it, or else as a link. Rejects if the sheet can't be
 * loaded, or takes too long.
 */
export async function loadStyleLink(id: string, path: string, beforeId?: string): Promise<'load'> {
  const text = await loadStyleText(path)
  removeStyle(id)
  const next = beforeId ? document.getElementById(beforeId) : null
  const insert = (element: HTMLElement) => {
    element.id = id
    if (next) next.before(element)
    else document.head.append(element)
  }
  if (text !== undefined) {
    const style = document.createElement('style')
    const css = resolveStyleUrls(text, toUrl(path))
    // Some browsers support masks only with a prefix.
    const supportsMasks = CSS.supports('mask-image', 'none')
    style.textContent = supportsMasks ? css : css.replace(/(?<=[\s;{])(?=mask(-\w+)?\s*:)/g, '-webkit-')
    insert(style)
    return 'load'
  }
  const link = document.createElement('link')
  link.rel = 'stylesheet'
  link.href = toUrl(path)
  const loaded = new Promise<'load'>((resolve, reject) => {
    link.addEventListener('load', () => resolve('load'))
    link.addEventListener('error', () => reject(new Error(`The style sheet ${path} can't be loaded.`)))
    insert(link)
  })
  return withLoadTimeout(loaded)
}

/** Removes a style sheet, and ends any wait for it, because a link that is no longer in the page fires no events. */
export function removeStyle(id: string): void {
  const sheet = document.getElementById(id)
  sheet?.remove()
  sheet?.dispatchEvent(new Event('load'))
}

/** Makes the relative URLs in a style sheet absolute, because its text moves to the page. */
export function resolveStyleUrls(text: string, sheetUrl: string): string {
  return text.replace(
    /url\(\s*(['"]?)(?!data:|#|[a-z][a-z\d+.-]*:|\/)([^'")]+)\1\s*\)/gi,
    (_, quote: string, path: string) => {
      return `url(${quote}${new URL(path, sheetUrl).href}${quote})`
    },
  )
}
