/** An element with its style classes. */
export default function make<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  className = '',
): HTMLElementTagNameMap[K] {
  return Object.assign(document.createElement(tag), { className })
}
