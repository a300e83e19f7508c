/** What is kept for a while, and whose request has made it. */
interface Entry {
  size: number
  visitor?: string
}

/** What an entry takes up at the least, in bytes. */
export const smallest = 16 * 1024

/**
 * The order in which entries go where there's no more room, given the oldest first: each weighs as much as its visitor
 * has stored from then on. So whoever stores much, or many, pushes out only his own.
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
