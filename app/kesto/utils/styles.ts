import { inTime } from 'toolkit/registry'
import { loadStyleText } from '../modules'
import { toUrl } from './manifest'

/**
 * Puts a style sheet into the page: as a text when the build carries it, else as a link. A sheet that
 * can't be loaded rejects; nothing waits for it for ever.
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
    const own = rebase(text, toUrl(path))
    // Some browsers know masks by their former name alone.
    const knowsMasks = CSS.supports('mask-image', 'none')
    style.textContent = knowsMasks ? own : own.replace(/(?<=[\s;{])(?=mask(-\w+)?\s*:)/g, '-webkit-')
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
  return inTime(loaded)
}

/** Whoever still waits for the sheet goes on; a link out of the page tells nothing of itself any more. */
export function removeStyle(id: string): void {
  const sheet = document.getElementById(id)
  sheet?.remove()
  sheet?.dispatchEvent(new Event('load'))
}

/** A sheet's own addresses are relative to it, not to the page that now holds its text. */
export function rebase(text: string, sheetUrl: string): string {
  return text.replace(
    /url\(\s*(['"]?)(?!data:|#|[a-z][a-z\d+.-]*:|\/)([^'")]+)\1\s*\)/gi,
    (_, quote: string, path: string) => {
      return `url(${quote}${new URL(path, sheetUrl).href}${quote})`
    },
  )
}
