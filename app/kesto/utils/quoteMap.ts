import type { ItemJSON } from 'corvane/orlune/utils'
import { sanitizeHTML, stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'

/**
 * Puts what a web map's item says of itself where an author wrote "${map.title}" and the like. Only into texts: an
 * address would carry the words of a map that few may read to another server.
 */
export default function quoteMap(page: Node, item: ItemJSON = {}): void {
  const quote = (_: string, name: string) => {
    // Of all that an item says, this is written as a page; who made it and what it may be used for often is, too.
    if (name === 'description') return sanitizeHTML(item['description'])
    const isMarkup = name === 'accessInformation' || name === 'licenseInfo'
    return escapeHTML(isMarkup ? stripHTML(item[name]) : item[name])
  }
  for (const text of textsOf(page)) {
    const markup = escapeHTML(text.data).replace(/\$\{map\.(\w+)\}/g, quote)
    text.replaceWith(make('template', '', { innerHTML: markup }).content)
  }
}

function textsOf(page: Node): Text[] {
  const walker = document.createTreeWalker(page, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  return texts.filter(({ data }) => data.includes('${map.'))
}
