import { escapeHTML } from 'toolkit/template'
import type Graphic from '../../graphic'
import InfoTemplate from '../../InfoTemplate'
import type { KMLPlacemark } from './document'
import resolveUrls from './resolveUrls'

/** The content of a placemark's pop-up: its balloon text, or else its description, its data, or its snippet. */
export function contentOf({ name, description, snippet, style, data }: KMLPlacemark): string {
  if (style.balloonText) {
    const values: Record<string, string> = { name, description, snippet, Snippet: snippet, ...data }
    // The name of a field can follow that of its schema, as in "schema/field".
    const text = style.balloonText.replace(
      /\$\[([^[\]]+)\]/g,
      (_, key: string) => values[key] ?? values[key.slice(key.indexOf('/') + 1)] ?? '',
    )
    return style.resolve ? resolveUrls(text, style.resolve) : text
  }
  if (description) return description
  const rows = Object.entries(data).map(
    ([key, value]) => `<tr><th>${escapeHTML(key)}</th><td>${escapeHTML(value)}</td></tr>`,
  )
  return rows.length ? `<table>${rows.join('')}</table>` : escapeHTML(snippet)
}

/** The HTML comes from the document. The pop-up sanitizes everything that it shows. */
export const infoTemplate = new InfoTemplate(
  (graphic: Graphic) => escapeHTML(graphic.attributes['name']),
  (graphic: Graphic) => String(graphic.attributes['description'] ?? ''),
)
