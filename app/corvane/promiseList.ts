type Outcomes<T> = { -readonly [Key in keyof T]: Awaited<T[Key]> | Error }

/**
 * Waits for all entries of a list or record, and resolves with a list or record of their values. Failed entries are
 * replaced with their errors. `onProgress` is called for each entry as it settles.
 */
export default async function promiseList<T extends object>(
  entries: T,
  onProgress?: (outcome: unknown, key: string | number) => void,
): Promise<Outcomes<T>>
export default async function promiseList(entries?: unknown): Promise<undefined>
export default async function promiseList(
  entries?: unknown,
  onProgress?: (outcome: unknown, key: string | number) => void,
): Promise<unknown> {
  if (typeof entries !== 'object' || !entries) return undefined
  const settle = async (entry: unknown, key: string | number) => {
    const outcome = await Promise.resolve(entry).catch((error) => error)
    onProgress?.(outcome, key)
    return outcome
  }
  if (Array.isArray(entries)) return Promise.all(entries.map(settle))
  const outcomes = Object.entries(entries).map(async ([key, entry]) => [key, await settle(entry, key)])
  return Object.fromEntries(await Promise.all(outcomes))
}
