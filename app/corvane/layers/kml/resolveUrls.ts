/** Makes the URLs of images and links in HTML complete, because relative ones only work next to the document. */
export default function resolveUrls(text: string, resolve: (href: string) => string): string {
  return text.replace(
    // Tags without a URL are matched as a whole, so that none of their characters is searched again.
    /(<(?:img|a)\b[^>]*?\s(?:src|href)\s*=\s*)(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))|<(?:img|a)\b[^>]*/gi,
    (tag, start: string | undefined, ...values: (string | undefined)[]) => {
      if (!start) return tag
      const url = values
        .slice(0, 3)
        .find((value) => value !== undefined)!
        .trim()
      return /^([a-z][\w+.-]*:|#|$)/i.test(url) ? tag : `${start}"${resolve(url)}"`
    },
  )
}
