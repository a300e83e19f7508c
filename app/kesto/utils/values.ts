type Keyed = Record<string, unknown>

/** Deep equality of values made of records and lists. */
export function isEqual(a: unknown, b: unknown): boolean {
  return areEqual(a, b, [], [])
}

function areEqual(a: unknown, b: unknown, ancestorsOfA: unknown[], ancestorsOfB: unknown[]): boolean {
  if (a == null || b == null) return a === b
  if (Object.is(a, b) || a === b) return true
  for (const kind of [Function, Date, RegExp, String, Number]) {
    if (a instanceof kind && b instanceof kind) return String(a) === String(b)
  }
  if (typeof a !== 'object' || typeof b !== 'object') return false
  // A circular value equals only itself.
  if (ancestorsOfA.includes(a) || ancestorsOfB.includes(b)) return false
  const [left, right] = [a as Keyed, b as Keyed]
  const keys = new Set([...Object.keys(left), ...Object.keys(right)])
  for (const key of keys) {
    if (Object.hasOwn(left, key) !== Object.hasOwn(right, key)) return false
    if (typeof left[key] !== typeof right[key]) return false
    if (!areEqual(left[key], right[key], [...ancestorsOfA, a], [...ancestorsOfB, b])) return false
  }
  return true
}

/**
 * A deep copy of records and lists, with this page's own classes even if the value comes from another window. Functions
 * and other objects are kept, not copied.
 */
export function reCreateObject<T>(value: T): T {
  if (Array.isArray(value)) return value.map(reCreateObject) as T
  if (!isPlain(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, reCreateObject(member)])) as T
}

/** Whether a value is a plain record, of any window. */
function isPlain(value: unknown): value is Keyed {
  return Object.prototype.toString.call(value) === '[object Object]' && !isInstance(value as object)
}

function isInstance(value: object): boolean {
  const prototype = Object.getPrototypeOf(value)
  return prototype !== null && Object.getPrototypeOf(prototype) !== null
}
