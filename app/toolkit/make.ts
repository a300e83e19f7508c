/** An element with its style classes, and whatever else it begins with. */
export default function make<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  className = '',
  properties: Partial<HTMLElementTagNameMap[K]> = {},
): HTMLElementTagNameMap[K] {
  return Object.assign(document.createElement(tag), { className }, properties)
}
