/** Creates an element with CSS classes and other properties. */
export default function make<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  className = '',
  properties: Partial<HTMLElementTagNameMap[K]> = {},
): HTMLElementTagNameMap[K] {
  return Object.assign(document.createElement(tag), { className }, properties)
}
