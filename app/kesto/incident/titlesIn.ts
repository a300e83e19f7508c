/**
 * The titles that stand in a text that joins them by commas; commas may be part of a title, too. What stands there and
 * isn't among the titles that there are is named as it is.
 */
export default function titlesIn(text: string, titles: string[]): string[] {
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
