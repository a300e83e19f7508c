interface Named {
  declaredClass?: string
}

/** A type guard for one class of the map interface. */
export function isOf<T extends Named>(declaredClass: string) {
  return (object: Named | null | undefined): object is T => object?.declaredClass === declaredClass
}

/** Copies an object by converting it to JSON and back. Null if there is nothing to copy, or copying fails. */
export function copy<T extends { toJson(): J }, J>(
  object: T | null | undefined,
  fromJson: (json: J) => unknown,
): T | null {
  if (!object) return null
  try {
    return fromJson(object.toJson()) as T | null
  } catch (error) {
    console.error('A symbol or renderer could not be copied.', error)
    return null
  }
}
