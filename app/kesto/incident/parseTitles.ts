/**
 * The titles in a text that lists them with commas between them. Titles may contain commas, too. Parts of the text that
 * aren't known titles are returned as they are.
 */
export default function parseTitles(text: string, titles: string[]): string[] {
  const longestFirst = [...new Set(titles)].filter(Boolean).sort((a, b) => b.length - a.length)
  const found = new Set<string>()
  for (let rest = text.trimStart(); rest; ) {
    const title = longestFirst.find(
      (title) => rest.startsWith(title) && /^\s*(,|$)/.test(rest.slice(title.length)),
    )
    const end = rest.indexOf(',', title?.length)
    const name = title ?? (end < 0 ? rest : rest.slice(0, end)).trim()
    if (name) found.add(name)
    rest = end < 0 ? '' : rest.slice(end + 1).trimStart()
  }
  return [...found]
}
