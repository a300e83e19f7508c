import absolute from './absolute'

/**
 * An address that a configuration or a service gives, fit for a link or a picture: pages, files and mail,
 * never a script. Null for all others.
 */
export function safeUrl(address: string | null | undefined): string | null {
  const text = (address ?? '').trim()
  const protocol = (text && absolute(text)?.protocol) || ''
  const isSafe = ['http:', 'https:', 'mailto:', 'tel:', 'blob:'].includes(protocol)
  return isSafe || /^data:image\//i.test(text) ? text : null
}

/** The same for an address as people write it, such as "www.example.org/plan" or that of a mailbox. */
export function typedUrl(address: string | null | undefined, scheme = 'http'): string | null {
  const text = (address ?? '').trim()
  if (/^[^\s@/:]+@[^\s@/:]+\.[a-z]{2,}$/i.test(text)) return `mailto:${text}`
  // "plan.pdf" lies beside the page, whereas "example.org" doesn't.
  const isFile =
    /^[^/?#]+\.(pdf|jpe?g|png|gif|svg|webp|x?html?|php|aspx?|jsp|docx?|xlsx?|txt|csv|json|zip)([?#]|$)/i.test(
      text,
    )
  const isHost = /^([a-z\d-]+\.)+[a-z]{2,}(:\d+)?([/?#]|$)/i.test(text)
  return safeUrl(isHost && !isFile ? `${scheme}://${text}` : text)
}

/** A safe address as a style's value; no quote of the address can end it. */
export function safeStyleUrl(address: string): string {
  const url = safeUrl(address)
  return `url("${url ? new URL(url, document.baseURI).href.replace(/["\\\n]/g, encodeURIComponent) : ''}")`
}
