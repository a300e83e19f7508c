import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import _EventedWidget from './_EventedWidget'

/** Base class of controls whose properties can be set by name and watched. */
export default class _StatefulWidget<Events extends object> extends _EventedWidget<Events> {
  #changes = new Evented<Record<string, [name: string, old: unknown, value: unknown]>>()
  /** The last reported value of each watched property. */
  #reportedValues = new Map<string, unknown>()

  get<K extends keyof this>(name: K): this[K] {
    return this[name]
  }

  /** Sets one property, or several in an object. */
  set<K extends keyof this>(name: K, value: this[K]): this
  set(values: Partial<this>): this
  set<K extends keyof this>(name: K | Partial<this>, value?: this[K]): this {
    if (typeof name === 'object') Object.assign(this, name)
    else this[name] = value!
    return this
  }

  /** Calls the listener with each new value of a property, no matter what sets it. */
  watch<K extends keyof this & string>(
    name: K,
    listener: (name: string, old: this[K], value: this[K]) => void,
  ): Handle {
    if (!this.#reportedValues.has(name)) {
      this.#reportedValues.set(name, this[name])
      this.#wrapSetter(name)
    }
    return this.#changes.on(name, listener as (name: string, old: unknown, value: unknown) => void)
  }

  /**
   * Reports the watched properties that have changed. Controls call this after changing a property that has no setter.
   */
  protected reportChanges(): void {
    for (const [name, old] of [...this.#reportedValues]) {
      const value = this[name as keyof this]
      // A listener may have changed this property again, and already reported it.
      if (isSame(value, old) || this.#reportedValues.get(name) !== old) continue
      this.#reportedValues.set(name, value)
      this.#changes.emit(name, name, old, value)
    }
  }

  #wrapSetter(name: string): void {
    const descriptor = findDescriptor(this, name)
    if (descriptor?.get && !descriptor.set) return
    let current = descriptor?.value
    Object.defineProperty(this, name, {
      configurable: true,
      enumerable: true,
      get: () => (descriptor?.get ? descriptor.get.call(this) : current),
      set: (value) => {
        if (descriptor?.set) descriptor.set.call(this, value)
        else current = value
        this.reportChanges()
      },
    })
  }
}

/** Compares arrays by their items, because some getters return a new array each time. */
function isSame(value: unknown, old: unknown): boolean {
  if (!Array.isArray(value) || !Array.isArray(old)) return value === old
  return value.length === old.length && value.every((item, index) => item === old[index])
}

function findDescriptor(target: object | null, name: string): PropertyDescriptor | undefined {
  return target
    ? (Object.getOwnPropertyDescriptor(target, name) ?? findDescriptor(Object.getPrototypeOf(target), name))
    : undefined
}
