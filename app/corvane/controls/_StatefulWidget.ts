import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import _EventedWidget from './_EventedWidget'

/** Base of controls whose properties are set by name, and whose changes others follow. */
export default class _StatefulWidget<Events extends object> extends _EventedWidget<Events> {
  #changes = new Evented<Record<string, [name: string, old: unknown, value: unknown]>>()
  /** What those who follow a property know of it. */
  #known = new Map<string, unknown>()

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

  /** Tells of each new value of a property, whoever sets it. */
  watch<K extends keyof this & string>(
    name: K,
    listener: (name: string, old: this[K], value: this[K]) => void,
  ): Handle {
    if (!this.#known.has(name)) {
      this.#known.set(name, this[name])
      this.#hearSetting(name)
    }
    return this.#changes.on(name, listener as (name: string, old: unknown, value: unknown) => void)
  }

  /** Tells what has another value than before; a control calls it where it changes what is only read. */
  protected changed(): void {
    for (const [name, old] of [...this.#known]) {
      const value = this[name as keyof this]
      // Whoever heard of one may have changed another, and told of that.
      if (isSame(value, old) || this.#known.get(name) !== old) continue
      this.#known.set(name, value)
      this.#changes.emit(name, name, old, value)
    }
  }

  #hearSetting(name: string): void {
    const own = describe(this, name)
    if (own?.get && !own.set) return
    let current = own?.value
    Object.defineProperty(this, name, {
      configurable: true,
      enumerable: true,
      get: () => (own?.get ? own.get.call(this) : current),
      set: (value) => {
        if (own?.set) own.set.call(this, value)
        else current = value
        this.changed()
      },
    })
  }
}

/** Some lists are put together anew for each who asks. */
function isSame(value: unknown, old: unknown): boolean {
  if (!Array.isArray(value) || !Array.isArray(old)) return value === old
  return value.length === old.length && value.every((item, index) => item === old[index])
}

function describe(target: object | null, name: string): PropertyDescriptor | undefined {
  return target
    ? (Object.getOwnPropertyDescriptor(target, name) ?? describe(Object.getPrototypeOf(target), name))
    : undefined
}
