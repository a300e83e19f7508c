import type Database from '../database/Database'

/** Counts events that are limited to a certain number within a period. */
export default interface Counts {
  /** Counts an event and returns the total. Events after the first `limit` don't extend the time. */
  add(name: string, period: number, limit: number): Promise<number>
  forget(name: string): Promise<void>
  /** The counts of all names with this prefix, by the rest of the name. */
  read(prefix: string): Promise<[rest: string, count: number][]>
}

export class MemoryCounts implements Counts {
  #counts = new Map<string, { count: number; until: number }>()

  async add(name: string, period: number, limit: number) {
    const now = performance.now()
    for (const [old, { until }] of this.#counts) if (until < now) this.#counts.delete(old)
    const { count, until } = this.#counts.get(name) ?? { count: 0, until: 0 }
    this.#counts.set(name, { count: count + 1, until: count < limit ? now + period : until })
    return count + 1
  }

  async forget(name: string) {
    this.#counts.delete(name)
  }

  async read(prefix: string) {
    const found = [...this.#counts].filter(([name]) => name.startsWith(prefix))
    return found.map(([name, { count }]): [string, number] => [name.slice(prefix.length), count])
  }
}

export class TableCounts implements Counts {
  constructor(private database: Database) {}

  async add(name: string, period: number, limit: number) {
    const [, [row]] = await this.database.transaction([
      { text: 'DELETE FROM shared_counts WHERE until < now() AND name <> $1', parameters: [name] },
      {
        text: `INSERT INTO shared_counts AS before VALUES ($1, 1, now() + make_interval(secs => $2::float8))
          ON CONFLICT (name) DO UPDATE SET
            count = CASE WHEN before.until < now() THEN 1 ELSE before.count + 1 END,
            until = CASE WHEN before.until > now() AND before.count >= $3::float8 THEN before.until ELSE excluded.until END
          RETURNING count`,
        parameters: [name, period / 1000, limit],
      },
    ])
    return Number(row.count)
  }

  async forget(name: string) {
    await this.database.query('DELETE FROM shared_counts WHERE name = $1', [name])
  }

  async read(prefix: string) {
    const rows = await this.database.query<{ name: string; count: number }>(
      'SELECT name, count FROM shared_counts WHERE starts_with(name, $1)',
      [prefix],
    )
    return rows.map(({ name, count }): [string, number] => [name.slice(prefix.length), count])
  }
}
