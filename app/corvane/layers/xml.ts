/** Decodes a document in the encoding that it declares. */
export function decodeXml(bytes: ArrayBuffer): string {
  const start = new TextDecoder('latin1').decode(bytes.slice(0, 200))
  const declared = /^<\?xml[^>]*\sencoding\s*=\s*["']([^"']+)/.exec(start)?.[1] ?? 'utf-8'
  const byteOrder = { ÿþ: 'utf-16le', þÿ: 'utf-16be' }[start.slice(0, 2)]
  // Some programs declare "utf-16" because that is how they store text in memory. But if the declaration is readable
  // here, the file can't be UTF-16.
  const encoding = byteOrder ?? (/^utf-?16/i.test(declared) ? 'utf-8' : declared)
  try {
    return new TextDecoder(encoding).decode(bytes)
  } catch {
    return new TextDecoder().decode(bytes)
  }
}

/** The root element of a document; null if the document is incomplete or isn't XML. */
export function parseXmlRoot(text: string): Element | null {
  const parsed = new DOMParser().parseFromString(text, 'text/xml')
  return parsed.querySelector('parsererror') ? null : parsed.documentElement
}

/** Finds elements by local name, because documents leave out namespaces, or use several. */
export function children(element: Element | null | undefined, name: string): Element[] {
  return element ? [...element.children].filter((inner) => inner.localName === name) : []
}

export function child(element: Element | null | undefined, name: string): Element | null {
  return children(element, name)[0] ?? null
}

/** The text of the first child with this name, or an empty string if there is none. */
export function textOf(element: Element | null | undefined, name: string): string {
  return child(element, name)?.textContent?.trim() ?? ''
}
