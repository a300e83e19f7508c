import type Handle from './Handle'

/**
 * The event base. `Events` maps each event's name to its record:
 *
 *     class Draw extends Evented<{ 'draw-end': { geometry: Geometry } }> {
 *       onDrawEnd = this.hook<[geometry: Geometry]>('draw-end', 'geometry')
 *     }
 *
 * Calling `onDrawEnd(shape)` emits "draw-end" with `{ geometry: shape }`, and whoever attached to the
 * method itself (`after` of `toolkit/aspect`) gets the plain arguments.
 */
// biome-ignore lint/suspicious/noExplicitAny: a class that declares no events takes any
export default class Evented<Events extends object = Record<string, any>> {
  #listeners: Map<string, Set<(event: never) => void>> | undefined

  on<K extends keyof Events & string>(type: K, listener: (event: Events[K]) => void): Handle {
    this.#listeners ??= new Map()
    let set = this.#listeners.get(type)
    if (!set) this.#listeners.set(type, (set = new Set()))
    const own = (event: Events[K]) => listener(event)
    set.add(own)
    return { remove: () => set.delete(own) }
  }

  once<K extends keyof Events & string>(type: K, listener: (event: Events[K]) => void): Handle {
    const handle = this.on(type, (event) => {
      handle.remove()
      listener(event)
    })
    return handle
  }

  /** Calls the listeners at once, in the order in which they came; a failing one is named and passed over. */
  emit<K extends keyof Events & string>(type: K, event: Events[K]): void {
    const set = this.#listeners?.get(type)
    if (!set) return
    for (const listener of [...set]) {
      // One that an earlier listener removed isn't called any more.
      if (!set.has(listener)) continue
      try {
        listener(event as never)
      } catch (error) {
        console.error(`A listener of "${type}" failed.`, error)
      }
    }
  }

  hasListeners(type: keyof Events & string): boolean {
    return !!this.#listeners?.get(type)?.size
  }

  /**
   * A hook method: calling it emits `type` with its arguments as the record's fields `names`, in order;
   * without names, its only argument is the record.
   */
  protected hook<Args extends unknown[] = []>(
    type: keyof Events & string,
    ...names: string[]
  ): (...args: Args) => void {
    return (...args) => {
      const record = names.length
        ? Object.fromEntries(names.map((name, i) => [name, args[i]]))
        : (args[0] ?? {})
      this.emit(type, record as Events[keyof Events & string])
    }
  }
}
