const mostItems = 2000
/** Letters of all of them. */
const longest = 2_000_000

/** Cuts what the database is given into parts that each take a moment: others have their turn between them. */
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
