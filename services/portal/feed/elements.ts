/** An element as the XML parser returns it. Each value is a text, an element, or a list of them. */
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
