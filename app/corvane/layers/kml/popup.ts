import { escapeHTML } from 'toolkit/template'
import type Graphic from '../../graphic'
import InfoTemplate from '../../InfoTemplate'
import type { KMLPlacemark } from './document'
import markupIn from './markupIn'

/** What a placemark's pop-up says: its balloon, else its description, else its data. */
export function contentOf({ name, description, snippet, style, data }: KMLPlacemark): string {
  if (style.balloonText) {
    const known: Record<string, string> = { name, description, snippet, Snippet: snippet, ...data }
    // A field may stand behind the name of its schema.
    const text = style.balloonText.replace(
      /\$\[([^[\]]+)\]/g,
      (_, key: string) => known[key] ?? known[key.slice(key.indexOf('/') + 1)] ?? '',
    )
    return style.resolve ? markupIn(text, style.resolve) : text
  }
  if (description) return description
  const rows = Object.entries(data).map(
    ([key, value]) => `<tr><th>${escapeHTML(key)}</th><td>${escapeHTML(value)}</td></tr>`,
  )
  return rows.length ? `<table>${rows.join('')}</table>` : escapeHTML(snippet)
}

/** The markup is the document's own; the pop-up window cleans all that it shows. */
export const infoTemplate = new InfoTemplate(
  (graphic: Graphic) => escapeHTML(graphic.attributes['name']),
  (graphic: Graphic) => String(graphic.attributes['description'] ?? ''),
)
