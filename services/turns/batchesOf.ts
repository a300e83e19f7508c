const maxItems = 2000
/** Characters in one batch. */
const maxLength = 2_000_000

/**
 * Divides data for the database into batches that take only a moment each, so that others have their turn in between.
 */
export default function batchesOf<T>(items: T[], lengthOf: (item: T) => number = () => 0): T[][] {
  const batches: T[][] = []
  let length = Number.POSITIVE_INFINITY
  for (const item of items) {
    const itemLength = lengthOf(item)
    if (length + itemLength > maxLength || batches.at(-1)!.length === maxItems) {
      batches.push([])
      length = 0
    }
    batches.at(-1)!.push(item)
    length += itemLength
  }
  return batches
}
