import keyIn from '../fields/keyIn'

export type Id = number | string

export interface RecordJson {
  attributes?: Record<string, unknown> | null
}

/** A record's own name for a field, or an empty text if it doesn't have the field. */
export function nameIn({ attributes }: RecordJson = {}, name = ''): string {
  return keyIn(attributes ?? {}, name) ?? ''
}

/** Adds the ID field to the fields to request, because records are identified by their IDs. */
export function withKey(outFields: string[] | null | undefined, key: string): string[] | null {
  const isIncluded = !outFields || !key || outFields.includes('*') || outFields.includes(key)
  return isIncluded ? (outFields ?? null) : [...outFields, key]
}

/** The IDs whose records are missing. */
export function findMissing(ids: Id[], records: RecordJson[], key: string): Id[] {
  const received = new Set(records.map(({ attributes }) => String(attributes?.[key])))
  return ids.filter((id) => !received.has(String(id)))
}

/** Reads records by ID. Some services refuse long lists of IDs, but accept them as a condition. */
export async function readByIds<Query extends object, Page>(
  runQuery: (parameters: Query & { objectIds?: Id[]; where?: string }) => Promise<Page>,
  query: Query,
  objectIds: Id[],
  key: string,
): Promise<Page> {
  try {
    return await runQuery({ ...query, objectIds })
  } catch (error) {
    if (!key || Number((error as { code?: unknown }).code) !== 400) throw error
    return runQuery({ ...query, where: objectIds.map((id) => `${key} = ${id}`).join(' OR ') })
  }
}
