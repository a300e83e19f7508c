import type Graphic from '../../graphic'

interface Track {
  /** The object's observations, latest last. */
  observations: Graphic[]
  lastSeenAt: number
  /** The longest time between two observations; 0 after the first one. */
  maxInterval: number
}

/** An object is stale if its last update is this many times its longest interval ago. */
const staleFactor = 5

/** The observations of each object in a stream. */
export default class Tracks {
  #tracks = new Map<unknown, Track>()

  add(key: unknown, graphic: Graphic, now: number): void {
    const track = this.#tracks.get(key)
    if (!track) {
      this.#tracks.set(key, { observations: [graphic], lastSeenAt: now, maxInterval: 0 })
      return
    }
    track.observations.push(graphic)
    track.maxInterval = Math.max(1000, track.maxInterval, now - track.lastSeenAt)
    track.lastSeenAt = now
  }

  get latest(): Graphic[] {
    return [...this.#tracks.values()].map(({ observations }) => observations.at(-1)!)
  }

  /** Removes all but the latest observations of some objects, and returns the removed ones. */
  trim(maxCount: number, keys: Iterable<unknown> = this.#tracks.keys()): Graphic[] {
    return [...keys].flatMap((key) => {
      const { observations } = this.#tracks.get(key)!
      return observations.splice(0, Math.max(0, observations.length - maxCount))
    })
  }

  /** Removes stale objects, but none before `minIdleTime` milliseconds, and returns their observations. */
  removeStale(now: number, minIdleTime = 0): Graphic[] {
    const stale = [...this.#tracks].filter(
      ([, { lastSeenAt, maxInterval }]) =>
        (maxInterval || minIdleTime) && now - lastSeenAt > Math.max(minIdleTime, staleFactor * maxInterval),
    )
    return stale.flatMap(([key, { observations }]) => {
      this.#tracks.delete(key)
      return observations
    })
  }

  clear(): void {
    this.#tracks.clear()
  }
}
