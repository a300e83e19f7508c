import type Handle from './Handle'

/** A listener's parameters: the members of a tuple, or else the event as a single one. */
export type ArgumentsOf<Event> = [Event] extends [readonly unknown[]]
  ? number extends Event['length']
    ? [event: Event]
    : Event
  : [event: Event]

/**
 * Base class for events. `Events` maps each event's name to its record, or to the list of its arguments:
 *
 *     class Draw extends Evented<{ 'draw-end': { geometry: Geometry }; cut: [from: Point, to: Point] }> {
 *       onDrawEnd = this.hook<[geometry: Geometry]>('draw-end', 'geometry')
 *       onCut = this.hook<[from: Point, to: Point]>('cut')
 *     }
 *
 * Calling `onDrawEnd(shape)` emits "draw-end" with `{ geometry: shape }`, and `onCut(a, b)` emits "cut" with `a` and
 * `b`. Functions that `after` of `toolkit/aspect` has attached to the method get its plain arguments.
 */
// biome-ignore lint/suspicious/noExplicitAny: a class that declares no events takes any
export default class Evented<Events extends object = Record<string, any>> {
  #listeners: Map<string, Set<(...args: never[]) => void>> | undefined

  on<K extends keyof Events & string>(type: K, listener: (...args: ArgumentsOf<Events[K]>) => void): Handle {
    this.#listeners ??= new Map()
    let set = this.#listeners.get(type)
    if (!set) this.#listeners.set(type, (set = new Set()))
    const wrapper = (...args: never[]) => (listener as (...args: never[]) => void)(...args)
    set.add(wrapper)
    return { remove: () => set.delete(wrapper) }
  }

  once<K extends keyof Events & string>(
    type: K,
    listener: (...args: ArgumentsOf<Events[K]>) => void,
  ): Handle {
    const handle = this.on(type, (...args) => {
      handle.remove()
      listener(...args)
    })
    return handle
  }

  /** Calls the listeners synchronously, in the order in which they were added. If one fails, logs it and goes on. */
  emit<K extends keyof Events & string>(type: K, ...args: ArgumentsOf<Events[K]>): void {
    const set = this.#listeners?.get(type)
    if (!set) return
    for (const listener of [...set]) {
      // An earlier listener may have removed this one.
      if (!set.has(listener)) continue
      try {
        listener(...(args as never[]))
      } catch (error) {
        console.error(`A listener of "${type}" failed.`, error)
      }
    }
  }

  hasListeners(type: keyof Events & string): boolean {
    return !!this.#listeners?.get(type)?.size
  }

  /**
   * A hook method: calling it emits `type`. With `names`, the event is a record that has the arguments in these fields,
   * in order. Without, the event consists of the arguments themselves.
   */
  protected hook<Args extends unknown[] = []>(
    type: keyof Events & string,
    ...names: string[]
  ): (...args: Args) => void {
    return (...args) => {
      const [first = {}, ...others] = names.length
        ? [Object.fromEntries(names.map((name, i) => [name, args[i]]))]
        : args
      this.emit(type, ...([first ?? {}, ...others] as ArgumentsOf<Events[keyof Events & string]>))
    }
  }
}
