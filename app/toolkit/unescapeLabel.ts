import { sanitizeHTML } from './html'

const characters: Record<string, string> = { amp: '&', lt: '<', gt: '>', nbsp: '\u00a0' }

/** Turns a label's sanitized markup back into what the author typed, such as "R&D < 5 m", if both mean the same. */
export default function unescapeLabel(markup = ''): string {
  const typed = markup.replace(/&(amp|lt|gt|nbsp);/g, (_, name: string) => characters[name]!)
  return sanitizeHTML(typed) === sanitizeHTML(markup) ? typed : markup
}
