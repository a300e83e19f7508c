/** The error message in an XML response. */
export default function findExceptionText(text: string): string | undefined {
  if (!/<(\w+:)?(ServiceException|ExceptionText)\b/.test(text)) return
  const xml = new DOMParser().parseFromString(text.trim(), 'text/xml')
  const elements = ['ServiceException', 'ExceptionText'].flatMap((name) => [
    ...xml.getElementsByTagNameNS('*', name),
  ])
  return elements[0]?.textContent?.trim().replace(/\s+/g, ' ') || undefined
}
