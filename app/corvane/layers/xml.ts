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
