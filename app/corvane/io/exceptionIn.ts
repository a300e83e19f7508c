/** The error message in an XML response. */
export default function exceptionIn(text: string): string | undefined {
  if (!/<(\w+:)?(ServiceException|ExceptionText)\b/.test(text)) return
  const page = new DOMParser().parseFromString(text.trim(), 'text/xml')
  const told = ['ServiceException', 'ExceptionText'].flatMap((name) => [
    ...page.getElementsByTagNameNS('*', name),
  ])
  return told[0]?.textContent?.trim().replace(/\s+/g, ' ') || undefined
}
