/** Which of the titles stand in a text that joins them by commas; commas may be part of a title, too. */
export default function titlesIn(text: string, titles: string[]): string[] {
  const longestFirst = [...new Set(titles)].filter(Boolean).sort((a, b) => b.length - a.length)
  const found = new Set<string>()
  for (let rest = text.trimStart(); rest; ) {
    const title = longestFirst.find(
      (title) => rest.startsWith(title) && /^\s*(,|$)/.test(rest.slice(title.length)),
    )
    if (title) found.add(title)
    const end = rest.indexOf(',', title?.length)
    rest = end < 0 ? '' : rest.slice(end + 1).trimStart()
  }
  return titles.filter((title) => found.has(title))
}
