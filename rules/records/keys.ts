import keyIn from '../fields/keyIn'

export type Id = number | string

export interface RecordJson {
  attributes?: Record<string, unknown> | null
}

/** What a record itself calls a field; nothing where it has none. */
export function nameIn({ attributes }: RecordJson = {}, name = ''): string {
  return keyIn(attributes ?? {}, name) ?? ''
}

/** By their ids records are told apart. */
export function withKey(outFields: string[] | null | undefined, key: string): string[] | null {
  const isThere = !outFields || !key || outFields.includes('*') || outFields.includes(key)
  return isThere ? (outFields ?? null) : [...outFields, key]
}

/** Those whose records aren't among these. */
export function missingOf(ids: Id[], records: RecordJson[], key: string): Id[] {
  const came = new Set(records.map(({ attributes }) => String(attributes?.[key])))
  return ids.filter((id) => !came.has(String(id)))
}

/** Some services refuse long lists of ids, but take them as a condition. */
export async function readByIds<Question extends object, Page>(
  ask: (question: Question & { objectIds?: Id[]; where?: string }) => Promise<Page>,
  question: Question,
  objectIds: Id[],
  key: string,
): Promise<Page> {
  try {
    return await ask({ ...question, objectIds })
  } catch (error) {
    if (!key || Number((error as { code?: unknown }).code) !== 400) throw error
    return ask({ ...question, where: objectIds.map((id) => `${key} = ${id}`).join(' OR ') })
  }
}
