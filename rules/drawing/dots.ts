/** Attempts to place each dot. In a very narrow area, most random points are outside. */
const maxTries = 40

/**
 * Scatters dots inside an area. `counts` has the number of dots of each kind. Their positions are always the same, and
 * relative to the area's box, so the dots hardly move when a more detailed outline is loaded.
 */
export function scatter(
  counts: number[],
  { xmin, ymin, xmax, ymax }: { xmin: number; ymin: number; xmax: number; ymax: number },
  isInside: (x: number, y: number) => boolean,
): number[][] {
  const random = createRandom(counts.reduce((sum, count) => sum + count, 1))
  return counts.map((count) => {
    const points: number[] = []
    for (let triesLeft = count * maxTries; points.length < 2 * count && triesLeft > 0; triesLeft--) {
      const [x, y] = [xmin + random() * (xmax - xmin), ymin + random() * (ymax - ymin)]
      if (isInside(x, y)) points.push(x, y)
    }
    return points
  })
}

/** A legend could also contain any number of tiny dots, so limit them. */
const maxSwatchDots = 5000

/** The positions of dots that cover `coverage` percent of a square. They look scattered, but are always the same. */
export function dotsInSwatch(side: number, dotSize: number, coverage = 50): [x: number, y: number][] {
  const count = Math.min(maxSwatchDots, Math.round((side * side * coverage) / 100 / dotSize ** 2))
  return Array.from({ length: count }, (_, index) => {
    const position = (step: number) => dotSize / 2 + ((index * step) % 1) * (side - dotSize)
    return [position(0.7548776662), position(0.5698402909)]
  })
}

/** Whether a point is inside an area. Each ring is a flat list: x, y, x, y. */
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

/** Returns a generator of pseudorandom numbers from 0 to 1. The same seed gives the same numbers. */
function createRandom(seed: number): () => number {
  let state = Math.imul(seed, 0x9e3779b1)
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
