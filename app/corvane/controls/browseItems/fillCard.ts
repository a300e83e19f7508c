import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import { fillTemplate } from 'toolkit/template'
import type { PortalItem } from './ItemPortal'

/**
 * Puts an item onto its card: "${item.title}" of the markup is the item's own text, "${item:name}" what the formatter
 * of that name makes of it.
 */
export default function fillCard(
  card: HTMLElement,
  item: PortalItem,
  markup: string,
  format: (formatter: string) => string,
  usualPicture: string,
): void {
  const filled = fillTemplate(markup, { item }).replace(/\$\{item:(\w+)\}/g, (_, name: string) =>
    format(name),
  )
  showMarkup(card, filled)
  // Who has no pointer to rest on the card reads it there.
  card.append(make('span', 'summary', { dir: 'auto', textContent: item.snippet ?? '' }))
  for (const picture of card.querySelectorAll('img')) {
    picture.addEventListener('error', () => (picture.src = usualPicture), { once: true })
  }
}
