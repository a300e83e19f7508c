/** The text of a document, which names its encoding itself. */
export function decodeXml(bytes: ArrayBuffer): string {
  const start = new TextDecoder('latin1').decode(bytes.slice(0, 200))
  const named = /^<\?xml[^>]*\sencoding\s*=\s*["']([^"']+)/.exec(start)?.[1] ?? 'utf-8'
  const marked = { ÿþ: 'utf-16le', þÿ: 'utf-16be' }[start.slice(0, 2)]
  // Programs write "utf-16" when they mean their own memory; what can be read here as it is can't be that.
  const encoding = marked ?? (/^utf-?16/i.test(named) ? 'utf-8' : named)
  try {
    return new TextDecoder(encoding).decode(bytes)
  } catch {
    return new TextDecoder().decode(bytes)
  }
}

/** The root element of a whole document; null for half a document, and for what is none. */
export function rootOf(text: string): Element | null {
  const page = new DOMParser().parseFromString(text, 'text/xml')
  return page.querySelector('parsererror') ? null : page.documentElement
}

/** Elements by their local names: documents leave out namespaces, or use several. */
export function children(element: Element | null | undefined, name: string): Element[] {
  return element ? [...element.children].filter((inner) => inner.localName === name) : []
}

export function child(element: Element | null | undefined, name: string): Element | null {
  return children(element, name)[0] ?? null
}

/** The text of the first such element in `element`; empty without one. */
export function textOf(element: Element | null | undefined, name: string): string {
  return child(element, name)?.textContent?.trim() ?? ''
}
