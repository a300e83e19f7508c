import type Handle from './Handle'

type Method = (...args: never[]) => unknown
type MethodNames<T> = { [K in keyof T]: NonNullable<T[K]> extends Method ? K : never }[keyof T]
type ArgsOf<T, K extends keyof T> = NonNullable<T[K]> extends (...args: infer A) => unknown ? A : never
type ResultOf<T, K extends keyof T> = NonNullable<T[K]> extends (...args: never[]) => infer R ? R : never

interface Advice {
  before: Set<Method>
  after: Set<Method>
  original: Method
}

const advised = new WeakMap<object, Map<PropertyKey, Advice>>()

/** Calls `advice` with the method's arguments each time before `method` of `target` runs. */
export function before<T extends object, K extends MethodNames<T>>(
  target: T,
  method: K,
  advice: (...args: ArgsOf<T, K>) => void,
): Handle {
  return attach(target, method, 'before', advice)
}

/** Calls `advice` with the method's arguments each time after `method` of `target` has run. */
export function after<T extends object, K extends MethodNames<T>>(
  target: T,
  method: K,
  advice: (...args: ArgsOf<T, K>) => void,
): Handle {
  return attach(target, method, 'after', advice)
}

/** Replaces `method` with the function that `advice` makes from the original, until the handle is removed. */
export function around<T extends object, K extends MethodNames<T>>(
  target: T,
  method: K,
  advice: (original: (...args: ArgsOf<T, K>) => ResultOf<T, K>) => (...args: ArgsOf<T, K>) => ResultOf<T, K>,
): Handle {
  const entry = adviceOf(target, method)
  const original = entry.original
  let active = true
  const replacement = advice(function (this: T, ...args) {
    return original.apply(target, args as unknown as never[]) as ResultOf<T, K>
  })
  // Later advice may still call this function after the handle was removed. Then it only calls the original.
  entry.original = (...args: never[]) =>
    active ? (replacement as Method).apply(target, args) : original.apply(target, args)
  const installed = entry.original
  return {
    remove() {
      active = false
      if (entry.original === installed) entry.original = original
    },
  }
}

function attach(target: object, method: PropertyKey, when: 'before' | 'after', advice: unknown): Handle {
  const wrapper = (...args: never[]) => (advice as Method)(...args)
  const set = adviceOf(target, method)[when]
  set.add(wrapper)
  return { remove: () => set.delete(wrapper) }
}

function adviceOf(target: object, method: PropertyKey): Advice {
  let methods = advised.get(target)
  if (!methods) advised.set(target, (methods = new Map()))
  let entry = methods.get(method)
  if (!entry) {
    const host = target as Record<PropertyKey, Method | undefined>
    const newEntry: Advice = {
      before: new Set(),
      after: new Set(),
      original: host[method] ?? (() => undefined),
    }
    host[method] = (...args) => {
      for (const advice of [...newEntry.before]) if (newEntry.before.has(advice)) advice(...args)
      const result = newEntry.original.apply(target, args)
      for (const advice of [...newEntry.after]) if (newEntry.after.has(advice)) advice(...args)
      return result
    }
    methods.set(method, (entry = newEntry))
  }
  return entry
}
