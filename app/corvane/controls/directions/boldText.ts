import make from 'toolkit/make'

/** Shows some strings in a text in bold, and matches longer ones first. Nothing in the text can become markup. */
export default function boldText(text: string, strings: readonly string[]): (string | HTMLElement)[] {
  const sorted = strings.filter(Boolean).toSorted((a, b) => b.length - a.length)
  if (!sorted.length) return [text]
  return text
    .split(new RegExp(`(${sorted.map(escapeRegExp).join('|')})`))
    .flatMap((part, i) =>
      part ? (i % 2 ? make('strong', '', { dir: 'auto', textContent: part }) : part) : [],
    )
}

function escapeRegExp(string: string): string {
  return string.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
}
