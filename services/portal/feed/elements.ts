/** An element as the reader of XML gives it: by name a text, an element, or a list of such. */
export type Element = Record<string, unknown>

export function listOf(value: unknown): unknown[] {
  return value == null ? [] : [value].flat()
}

export function elementsOf(value: unknown): Element[] {
  return listOf(value).filter((part): part is Element => typeof part === 'object')
}

export function textOf(value: unknown): string {
  const [first] = listOf(value)
  if (first == null) return ''
  if (typeof first !== 'object') return String(first)
  const element = first as Element
  return textOf(element['#text'] ?? element.name)
}
