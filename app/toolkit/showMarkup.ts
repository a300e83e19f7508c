import './css/markup.css'
import { sanitizeHTML } from './html'

/**
 * Fills an element with markup that someone else wrote. The markup is sanitized, and its styles can't affect anything
 * outside the element.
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
