/** The unit in an address: "Apt 4", "Suite 300", "# 4B", "Unit C", "2nd floor". */
const unit =
  /(?:#|\b(?:apt|apartment|unit|suite|ste|room|rm|floor|fl|bldg|building)\b\.?(?:\s*#)?)\s*(?:[a-z]?-?\d{1,4}(?:-?[a-z])?|[a-z])(?![\p{L}\p{N}])|\b\d{1,3}(?:st|nd|rd|th)\s+floor\b/giu

/** Removes what no address in the gazetteer has: units, half numbers, and the last four digits of a ZIP+4 code. */
export default function withoutUnit(text: string): string {
  const address = text
    .replace(unit, ' ')
    .replace(/(\d)(?:\s+1\/2\b|½)/g, '$1')
    .replace(/\b(\d{5})-?\d{4}\b/g, '$1')
  // Without a number, the text may be the name of a place, so it stays as it is.
  return /\d/.test(address) ? address : text
}
