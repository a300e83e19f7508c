import { sanitizeHTML } from './html'

const characters: Record<string, string> = { amp: '&', lt: '<', gt: '>', nbsp: '\u00a0' }

/** A label's markup as an author types it, "R&D < 5 m", where that means the same as what cleaning made of it. */
export default function asTyped(markup = ''): string {
  const typed = markup.replace(/&(amp|lt|gt|nbsp);/g, (_, name: string) => characters[name]!)
  return sanitizeHTML(typed) === sanitizeHTML(markup) ? typed : markup
}
