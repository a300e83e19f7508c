/** Part of a house: "Apt 4", "Suite 300", "# 4B", "Unit C", "2nd floor". */
const unit =
  /(?:#|\b(?:apt|apartment|unit|suite|ste|room|rm|floor|fl|bldg|building)\b\.?(?:\s*#)?)\s*(?:[a-z]?-?\d{1,4}(?:-?[a-z])?|[a-z])(?![\p{L}\p{N}])|\b\d{1,3}(?:st|nd|rd|th)\s+floor\b/giu

/** An address as far as people know houses: without a unit, half a number, and what makes a postal code longer. */
export default function withoutUnit(text: string): string {
  const house = text
    .replace(unit, ' ')
    .replace(/(\d)(?:\s+1\/2\b|½)/g, '$1')
    .replace(/\b(\d{5})-?\d{4}\b/g, '$1')
  // Without a number, it may be the name of a place.
  return /\d/.test(house) ? house : text
}
