/** So many places are tried for each dot: slivers have few that lie in them. */
const tries = 40

/**
 * Places inside an area for so many dots of each kind, the same at every drawing. They are counted from its box, so
 * that they hardly move when its outline comes in more detail.
 */
export function scatter(
  counts: number[],
  { xmin, ymin, xmax, ymax }: { xmin: number; ymin: number; xmax: number; ymax: number },
  isInside: (x: number, y: number) => boolean,
): number[][] {
  const next = chance(counts.reduce((sum, count) => sum + count, 1))
  return counts.map((count) => {
    const places: number[] = []
    for (let left = count * tries; places.length < 2 * count && left > 0; left--) {
      const [x, y] = [xmin + next() * (xmax - xmin), ymin + next() * (ymax - ymin)]
      if (isInside(x, y)) places.push(x, y)
    }
    return places
  })
}

/** Legends may have any number of dots, too. */
const mostInSwatch = 5000

/** Places for the dots that cover so much of a square, in per cent: scattered, and the same at every drawing. */
export function dotsInSwatch(side: number, size: number, coverage = 50): [x: number, y: number][] {
  const count = Math.min(mostInSwatch, Math.round((side * side * coverage) / 100 / size ** 2))
  return Array.from({ length: count }, (_, index) => {
    const place = (step: number) => size / 2 + ((index * step) % 1) * (side - size)
    return [place(0.7548776662), place(0.5698402909)]
  })
}

/** Whether a place lies in an area, whose rings hold x, y, x, y. */
export function isInside(rings: ArrayLike<number>[], x: number, y: number): boolean {
  let inside = false
  for (const ring of rings) {
    for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
      const [ay, by] = [ring[i + 1]!, ring[j + 1]!]
      if (ay > y !== by > y && x < ((ring[j]! - ring[i]!) * (y - ay)) / (by - ay) + ring[i]!) inside = !inside
    }
  }
  return inside
}

/** Numbers from 0 to 1 without an order that one could see, but always the same ones after a seed. */
function chance(seed: number): () => number {
  let state = Math.imul(seed, 0x9e3779b1)
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
