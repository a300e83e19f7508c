import keyIn from '../fields/keyIn'

export interface Feature<T = unknown> {
  attributes: Record<string, T>
}

/** A field's name, or a function that returns the value. */
export type Field<F extends Feature = Feature> = string | ((feature: F) => unknown)

/** Ignores case, because renderers may write a field's name differently than the service. */
export function attributeOf<T>(attributes: Record<string, T>, field: string): T | undefined {
  const key = keyIn(attributes, field)
  return key === undefined ? undefined : attributes[key]
}

export function valueIn<F extends Feature>(field: Field<F> | null | undefined, feature: F): unknown {
  if (typeof field === 'function') return field(feature)
  return field ? attributeOf(feature.attributes ?? {}, field) : undefined
}

export function numberOf<F extends Feature>(field: Field<F> | null | undefined, feature: F): number | null {
  const value = valueIn(field, feature)
  return value == null || value === '' || !Number.isFinite(Number(value)) ? null : Number(value)
}
