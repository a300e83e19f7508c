interface Named {
  declaredClass?: string
}

/** A test for the objects of one class of the map interface. */
export function isOf<T extends Named>(declaredClass: string) {
  return (object: Named | null | undefined): object is T => object?.declaredClass === declaredClass
}

/** A copy by way of the stored form; null when there is nothing to copy or no way to. */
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
