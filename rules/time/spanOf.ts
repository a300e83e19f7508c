export interface TimeFields {
  startTimeField?: string | null
  endTimeField?: string | null
}

/**
 * From when until when a record counts. What has begun and has no end yet goes on; of what has only an end, that alone
 * is known. `read` gives a field's value and `first` the first of two that there is, as numbers or as SQL.
 */
export default function spanOf<T>(
  { startTimeField: start, endTimeField: end }: TimeFields,
  read: (field: string) => T,
  first: (one: T, other: T) => T,
  forever: T,
): [begin: T, end: T] {
  const begin = start && end ? first(read(start), read(end)) : read(start || end || '')
  return [begin, end ? first(read(end), forever) : begin]
}
