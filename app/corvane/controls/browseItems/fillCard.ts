import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import { fillTemplate } from 'toolkit/template'
import type { PortalItem } from './ItemPortal'

/**
 * Fills an item's card. In the markup, "${item.title}" is replaced by the item's own text, and "${item:name}" by the
 * result of the formatter with that name.
 */
export default function fillCard(
  card: HTMLElement,
  item: PortalItem,
  markup: string,
  format: (formatter: string) => string,
  fallbackImage: string,
): void {
  const html = fillTemplate(markup, { item }).replace(/\$\{item:(\w+)\}/g, (_, name: string) => format(name))
  showMarkup(card, html)
  // For users who have no mouse to hover over the card.
  card.append(make('span', 'summary', { dir: 'auto', textContent: item.snippet ?? '' }))
  for (const image of card.querySelectorAll('img')) {
    image.addEventListener('error', () => (image.src = fallbackImage), { once: true })
  }
}
