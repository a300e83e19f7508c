import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import _EventedWidget from './_EventedWidget'

/** Base of controls whose properties are set by name, and whose changes others follow. */
export default class _StatefulWidget<Events extends object> extends _EventedWidget<Events> {
  #changes = new Evented<Record<string, [name: string, old: unknown, value: unknown]>>()

  get<K extends keyof this>(name: K): this[K] {
    return this[name]
  }

  /** One property, or several in a record. */
  set<K extends keyof this>(name: K, value: this[K]): this
  set(values: Partial<this>): this
  set<K extends keyof this>(name: K | Partial<this>, value?: this[K]): this {
    if (typeof name === 'object') Object.assign(this, name)
    else this[name] = value!
    return this
  }

  /** Tells of each new value of a property that the control says changes of. */
  watch<K extends keyof this & string>(
    name: K,
    listener: (name: string, old: this[K], value: this[K]) => void,
  ): Handle {
    return this.#changes.on(name, listener as (name: string, old: unknown, value: unknown) => void)
  }

  protected changed<K extends keyof this & string>(name: K, old: this[K]): void {
    if (this[name] !== old) this.#changes.emit(name, name, old, this[name])
  }
}
