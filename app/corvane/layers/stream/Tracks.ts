import type Graphic from '../../graphic'

interface Track {
  /** The object's observations, latest last. */
  seen: Graphic[]
  heardAt: number
  /** The longest time between two observations; 0 after the first one. */
  pause: number
}

/** An object is gone if it's silent for this many times its longest pause. */
const patience = 5

/** The observations of each object in a stream. */
export default class Tracks {
  #tracks = new Map<unknown, Track>()

  add(key: unknown, graphic: Graphic, now: number): void {
    const track = this.#tracks.get(key)
    if (!track) {
      this.#tracks.set(key, { seen: [graphic], heardAt: now, pause: 0 })
      return
    }
    track.seen.push(graphic)
    track.pause = Math.max(1000, track.pause, now - track.heardAt)
    track.heardAt = now
  }

  get latest(): Graphic[] {
    return [...this.#tracks.values()].map(({ seen }) => seen.at(-1)!)
  }

  /** Removes all but the latest observations of some objects, and returns the removed ones. */
  cut(most: number, keys: Iterable<unknown> = this.#tracks.keys()): Graphic[] {
    return [...keys].flatMap((key) => {
      const { seen } = this.#tracks.get(key)!
      return seen.splice(0, Math.max(0, seen.length - most))
    })
  }

  /** Removes objects that have fallen silent, but not before `least` milliseconds, and returns their observations. */
  cutSilent(now: number, least = 0): Graphic[] {
    const silent = [...this.#tracks].filter(
      ([, { heardAt, pause }]) => (pause || least) && now - heardAt > Math.max(least, patience * pause),
    )
    return silent.flatMap(([key, { seen }]) => {
      this.#tracks.delete(key)
      return seen
    })
  }

  clear(): void {
    this.#tracks.clear()
  }
}
