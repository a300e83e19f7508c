import parseUrl from './parseUrl'

/**
 * A URL from a configuration or service if it is safe for a link or an image, otherwise null. Pages, files, and mail
 * are safe; scripts aren't.
 */
export function safeUrl(url: string | null | undefined): string | null {
  const text = (url ?? '').trim()
  const protocol = (text && parseUrl(text)?.protocol) || ''
  const isSafe = ['http:', 'https:', 'mailto:', 'tel:', 'blob:'].includes(protocol)
  return isSafe || /^data:image\//i.test(text) ? text : null
}

/** Like `safeUrl`, but for URLs as users type them, such as "www.example.org/plan" or an email address. */
export function typedUrl(url: string | null | undefined, scheme = 'http'): string | null {
  const text = (url ?? '').trim()
  if (/^[^\s@/:]+@[^\s@/:]+\.[a-z]{2,}$/i.test(text)) return `mailto:${text}`
  // "plan.pdf" is a file next to the page, but "example.org" is a server.
  const isFile =
    /^[^/?#]+\.(pdf|jpe?g|png|gif|svg|webp|x?html?|php|aspx?|jsp|docx?|xlsx?|txt|csv|json|zip)([?#]|$)/i.test(
      text,
    )
  const isHost = /^([a-z\d-]+\.)+[a-z]{2,}(:\d+)?([/?#]|$)/i.test(text)
  return safeUrl(isHost && !isFile ? `${scheme}://${text}` : text)
}

/** A safe URL as a CSS value. Quotes in the URL are encoded, so that they can't end it. */
export function safeStyleUrl(source: string): string {
  const url = safeUrl(source)
  return `url("${url ? new URL(url, document.baseURI).href.replace(/["\\\n]/g, encodeURIComponent) : ''}")`
}
