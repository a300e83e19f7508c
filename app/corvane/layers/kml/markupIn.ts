/** Markup whose pictures and links have complete addresses: where it is shown, those beside the document are elsewhere. */
export default function markupIn(text: string, resolve: (href: string) => string): string {
  return text.replace(
    // A tag without an address is passed over as a whole: none of its letters is looked at again.
    /(<(?:img|a)\b[^>]*?\s(?:src|href)\s*=\s*)(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))|<(?:img|a)\b[^>]*/gi,
    (whole, start: string | undefined, ...values: (string | undefined)[]) => {
      if (!start) return whole
      const address = values
        .slice(0, 3)
        .find((value) => value !== undefined)!
        .trim()
      return /^([a-z][\w+.-]*:|#|$)/i.test(address) ? whole : `${start}"${resolve(address)}"`
    },
  )
}
