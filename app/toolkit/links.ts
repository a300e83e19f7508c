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

/** What people write for a page or a mailbox, such as "www.example.org/plan", with the scheme that a link needs. */
export function withScheme(address: string): string {
  const text = address.trim()
  if (/^[^\s@/:]+@[^\s@/:]+\.[a-z]{2,}$/i.test(text)) return `mailto:${text}`
  const isFile = /^[^/]+\.(pdf|jpe?g|png|gif|svg|webp|html?|docx?|xlsx?|txt|csv|zip)$/i.test(text)
  const isHost = /^([a-z\d-]+\.)+[a-z]{2,}(:\d+)?([/?#]|$)/i.test(text)
  return isHost && !isFile ? `http://${text}` : text
}

/** The same as a style's value; no quote of the address can end it. */
export function safeStyleUrl(address: string): string {
  const url = safeUrl(address)
  return `url("${url ? new URL(url, document.baseURI).href.replace(/["\\\n]/g, encodeURIComponent) : ''}")`
}
