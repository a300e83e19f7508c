import make from 'toolkit/make'

/** Shows some strings in a text in bold, and matches longer ones first. Nothing in the text can become markup. */
export default function boldText(text: string, strings: readonly string[]): (string | HTMLElement)[] {
  const known = strings.filter(Boolean).toSorted((a, b) => b.length - a.length)
  if (!known.length) return [text]
  return text
    .split(new RegExp(`(${known.map(escaped).join('|')})`))
    .flatMap((part, i) =>
      part ? (i % 2 ? make('strong', '', { dir: 'auto', textContent: part }) : part) : [],
    )
}

function escaped(string: string): string {
  return string.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
}
