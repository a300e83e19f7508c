import './css/markup.css'
import { sanitizeHTML } from './html'

/**
 * Fills an element with markup that someone else wrote. The markup is sanitized, and its styles can't affect anything
 * outside the element.
 */
export default function showMarkup<T extends Element>(
  node: T,
  text: unknown,
  sanitize: (text: unknown) => string = sanitizeHTML,
): T {
  node.innerHTML = sanitize(text)
  node.classList.toggle('toolkit-markup', !!node.firstElementChild)
  return node
}
