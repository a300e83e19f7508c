import './css/markup.css'
import { sanitizeHTML } from './html'

/**
 * Fills an element with what somebody wrote as markup. It is cleaned, and however it is styled, it reaches no further
 * than the element.
 */
export default function showMarkup<T extends Element>(
  node: T,
  text: unknown,
  clean: (text: unknown) => string = sanitizeHTML,
): T {
  node.innerHTML = clean(text)
  node.classList.toggle('toolkit-markup', !!node.firstElementChild)
  return node
}
