const mostItems = 2000
/** Characters in one portion. */
const longest = 2_000_000

/**
 * Divides data for the database into portions that take only a moment each, so that others have their turn in between.
 */
export default function portionsOf<T>(items: T[], lengthOf: (item: T) => number = () => 0): T[][] {
  const portions: T[][] = []
  let length = Number.POSITIVE_INFINITY
  for (const item of items) {
    const more = lengthOf(item)
    if (length + more > longest || portions.at(-1)!.length === mostItems) {
      portions.push([])
      length = 0
    }
    portions.at(-1)!.push(item)
    length += more
  }
  return portions
}
