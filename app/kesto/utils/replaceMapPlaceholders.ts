import type { ItemJSON } from 'corvane/orlune/utils'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'

/**
 * Replaces "${map.title}" and similar placeholders in an author's page with the properties of the web map's item. Only
 * in text: a URL could send the properties of a private map to another server.
 */
export default function replaceMapPlaceholders(page: Node, item: ItemJSON = {}): void {
  for (const text of textsOf(page)) {
    const parts = text.data.split(/\$\{map\.(\w+)\}/)
    text.replaceWith(...parts.map((part, index) => (index % 2 ? getReplacement(part, item) : part)))
  }
}

/** Elements that can't be part of a line of text. */
const blockSelector =
  'p, div, ul, ol, dl, table, h1, h2, h3, h4, h5, h6, hr, pre, blockquote, center, figure, section'

function getReplacement(name: string, item: ItemJSON): Node | string {
  // Descriptions are HTML. Credits and terms of use often contain HTML, too, and the rest is plain text.
  if (name === 'description') {
    const container = showMarkup(make('div'), item['description'])
    if (container.querySelector(blockSelector)) return container
    return container.firstElementChild ? showMarkup(make('span'), item['description']) : container.textContent
  }
  const isMarkup = name === 'accessInformation' || name === 'licenseInfo'
  return isMarkup ? stripHTML(item[name]) : String(item[name] ?? '')
}

function textsOf(page: Node): Text[] {
  const walker = document.createTreeWalker(page, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  return texts.filter(({ data }) => data.includes('${map.'))
}
