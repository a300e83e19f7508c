/**
 * An address that a configuration or a service gives, fit for a link or a picture: pages, files and mail,
 * never a script. Null for all others.
 */
export function safeUrl(address: string | null | undefined): string | null {
  const text = (address ?? '').trim()
  if (!text) return null
  try {
    const { protocol } = new URL(text, document.baseURI)
    return ['http:', 'https:', 'mailto:', 'tel:', 'blob:'].includes(protocol) || /^data:image\//i.test(text)
      ? text
      : null
  } catch {
    return null
  }
}

/** The same as a style's value; no quote of the address can end it. */
export function safeStyleUrl(address: string): string {
  const url = safeUrl(address)
  return `url("${url ? new URL(url, document.baseURI).href.replace(/["\\\n]/g, encodeURIComponent) : ''}")`
}
