import type Graphic from '../../graphic'

interface Track {
  /** The latest last. */
  seen: Graphic[]
  heardAt: number
  /** The longest time from one observation to the next; none of a single one. */
  pause: number
}

/** Of what is silent for so many of its pauses nothing more will come. */
const patience = 5

/** What has been seen of each thing that a stream tells of. */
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

  /** Forgets all but the latest of some things, and answers what it forgot. */
  cut(most: number, keys: Iterable<unknown> = this.#tracks.keys()): Graphic[] {
    return [...keys].flatMap((key) => {
      const { seen } = this.#tracks.get(key)!
      return seen.splice(0, Math.max(0, seen.length - most))
    })
  }

  /** Forgets those that fell silent, at the earliest after so many milliseconds, and answers what was seen of them. */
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
