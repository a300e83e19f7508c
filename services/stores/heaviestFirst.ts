/** Something that is stored for a while, and the visitor whose request created it. */
interface Entry {
  size: number
  visitor?: string
}

/** The size that even the smallest entry counts as, in bytes. */
export const minEntrySize = 16 * 1024

/**
 * The order in which entries are deleted if there's no more room, given the oldest first. Each weighs as much as
 * everything that its visitor has stored from then on, so visitors who store a lot only displace their own entries.
 */
export default function heaviestFirst<E extends Entry>(entries: E[]): E[] {
  const sums = new Map<string | undefined, number>()
  const weighed = entries
    .slice()
    .reverse()
    .map((entry) => {
      const weight = (sums.get(entry.visitor) ?? 0) + entry.size
      sums.set(entry.visitor, weight)
      return { entry, weight }
    })
  return weighed
    .reverse()
    .sort((a, b) => b.weight - a.weight)
    .map(({ entry }) => entry)
}
