/** What a service that speaks XML says of a request that it can't answer. */
export default function exceptionIn(text: string): string | undefined {
  if (!/<(\w+:)?(ServiceException|ExceptionText)\b/.test(text)) return
  const page = new DOMParser().parseFromString(text.trim(), 'text/xml')
  const told = ['ServiceException', 'ExceptionText'].flatMap((name) => [
    ...page.getElementsByTagNameNS('*', name),
  ])
  return told[0]?.textContent?.trim().replace(/\s+/g, ' ') || undefined
}
