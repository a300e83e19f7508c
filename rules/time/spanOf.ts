export interface TimeFields {
  startTimeField?: string | null
  endTimeField?: string | null
}

/**
 * The time span of a record. If it has started and has no end, it continues. If only the end is known, the span is that
 * moment. `read` returns a field's value, and `coalesce` the first of two values that exists, as numbers or as SQL.
 */
export default function spanOf<T>(
  { startTimeField: start, endTimeField: end }: TimeFields,
  read: (field: string) => T,
  coalesce: (one: T, other: T) => T,
  forever: T,
): [begin: T, end: T] {
  const begin = start && end ? coalesce(read(start), read(end)) : read(start || end || '')
  return [begin, end ? coalesce(read(end), forever) : begin]
}
