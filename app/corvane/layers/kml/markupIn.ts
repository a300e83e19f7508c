/** Markup whose pictures and links have complete addresses: where it is shown, those beside the document are elsewhere. */
export default function markupIn(text: string, resolve: (href: string) => string): string {
  return text.replace(
    /(<(?:img|a)\b[^>]*?\s(?:src|href)\s*=\s*)(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/gi,
    (whole, start: string, ...values: (string | undefined)[]) => {
      const address = values
        .slice(0, 3)
        .find((value) => value !== undefined)!
        .trim()
      return /^([a-z][\w+.-]*:|#|$)/i.test(address) ? whole : `${start}"${resolve(address)}"`
    },
  )
}
