import { sanitizeHTML } from '../html'

/** The styles that text from a word processor keeps. Others would clash with the page. */
const allowedStyles = [
  'text-align',
  'font-weight',
  'font-style',
  'text-decoration',
  'color',
  'background-color',
]

/** Cleans markup that comes from another program. */
export function cleanPasted(
  markup: string,
  isFromWord = /\bmso-|class="?Mso|docs-internal-guid/i.test(markup),
) {
  const template = document.createElement('template')
  template.innerHTML = sanitizeHTML(markup)
  if (!isFromWord) return template.innerHTML
  for (const element of template.content.querySelectorAll<HTMLElement>('*')) {
    for (const name of ['class', 'lang', 'id']) element.removeAttribute(name)
    const styles = allowedStyles.map((name) => [name, element.style.getPropertyValue(name)] as const)
    element.removeAttribute('style')
    for (const [name, value] of styles) element.style.setProperty(name, value)
    if (element.matches('span:not([style])')) element.replaceWith(...element.childNodes)
  }
  return template.innerHTML
}
