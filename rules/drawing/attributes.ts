export interface Feature<T = unknown> {
  attributes: Record<string, T>
}

/** A field's name, or what finds the value without one. */
export type Field<F extends Feature = Feature> = string | ((feature: F) => unknown)

/** A renderer may write a field in another case than the service. */
export function attributeOf<T>(attributes: Record<string, T>, field: string): T | undefined {
  if (Object.hasOwn(attributes, field)) return attributes[field]
  const wanted = field.toLowerCase()
  const name = Object.keys(attributes).find((key) => key.toLowerCase() === wanted)
  return name === undefined ? undefined : attributes[name]
}

export function valueIn<F extends Feature>(field: Field<F> | null | undefined, feature: F): unknown {
  if (typeof field === 'function') return field(feature)
  return field ? attributeOf(feature.attributes ?? {}, field) : undefined
}

export function numberOf<F extends Feature>(field: Field<F> | null | undefined, feature: F): number | null {
  const value = valueIn(field, feature)
  return value == null || value === '' || !Number.isFinite(Number(value)) ? null : Number(value)
}
