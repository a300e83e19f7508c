import type Database from '../database/Database'
import type { Statement } from '../database/Database'
import { countChangesOf } from '../database/stamps'
import { minEntrySize } from './heaviestFirst'
import type { Archive, Limits, StoredFile } from './Store'

const sinceMilliseconds = '(extract(epoch FROM since) * 1000)::float8'
const onConflict =
  'ON CONFLICT (name) DO UPDATE SET about = excluded.about, data = excluded.data, since = excluded.since'

/** Files in a table, for all processes that share the database. */
export default class TableStore<File extends StoredFile = { data: Buffer }> implements Archive<File> {
  #lastCleanup = Number.NEGATIVE_INFINITY

  constructor(
    private database: Database,
    private table: string,
    private limits?: Limits,
  ) {}

  async put(files: Record<string, File>) {
    await this.database.transaction(
      Object.entries(files).map(([name, { data, ...rest }]) => ({
        text: `INSERT INTO ${this.table} VALUES ($1, $2, $3, clock_timestamp()) ${onConflict}`,
        parameters: [name, JSON.stringify(rest), data],
      })),
    )
    if (this.limits && performance.now() - this.#lastCleanup > 1000) await this.#cleanUp(this.limits)
  }

  async update(files: Record<string, File>, since: number | undefined) {
    const parameters: unknown[] = []
    const [first, ...others] = Object.entries(files).map(([name, { data, ...rest }]) => {
      const [a, b, c] = [name, JSON.stringify(rest), data].map((value) => `$${parameters.push(value)}`)
      return `(${a}::text, ${b}::text, ${c}::bytea, clock_timestamp())`
    })
    // If two processes change the same row, the second one waits for it, and then finds it changed.
    const change =
      since === undefined
        ? `INSERT INTO ${this.table} VALUES ${first} ON CONFLICT DO NOTHING`
        : `UPDATE ${this.table} SET (name, about, data, since) = ROW ${first}
          WHERE name = $1 AND ${sinceMilliseconds} = $${parameters.push(since)}::float8`
    const insertOthers = `INSERT INTO ${this.table} SELECT others.* FROM first, (VALUES ${others.join()}) AS others ${onConflict}`
    const [row] = await this.database.query<{ since: number }>(
      `WITH first AS (${change} RETURNING ${sinceMilliseconds} AS since)
      ${others.length ? `, others AS (${insertOthers})` : ''} SELECT since FROM first`,
      parameters,
    )
    return row?.since
  }

  async get(name: string): Promise<(File & { age: number }) | undefined> {
    const [row] = await this.database.query<{ about: string; data: Buffer; age: number }>(
      `SELECT about, data, (extract(epoch FROM clock_timestamp() - since) * 1000)::float8 AS age
      FROM ${this.table} WHERE name = $1`,
      [name],
    )
    if (!row || row.age > (this.limits?.age ?? Infinity)) return
    return { ...JSON.parse(row.about), data: row.data, age: row.age }
  }

  async open(name: string) {
    return (await this.get(name))?.data as Buffer | undefined
  }

  async delete(names: string[]) {
    const text = `DELETE FROM ${this.table} WHERE name = ANY($1::text[]) OR split_part(name, '/', 1) = ANY($1::text[])`
    await this.database.query(text, [names])
  }

  async list() {
    const rows = await this.database.query<{ name: string; since: number }>(
      `SELECT name, ${sinceMilliseconds} AS since FROM ${this.table}`,
    )
    return new Map(rows.map(({ name, since }) => [name, since]))
  }

  stamp() {
    return this.database.stampOf([this.table])
  }

  /** Deletes files that are too old or exceed the limit. Skips those that another process is deleting. */
  async #cleanUp({ age: maxAge, size: maxSize }: Limits) {
    this.#lastCleanup = performance.now()
    // Deletes files in the same order as `heaviestFirst`.
    await this.database.query(
      `DELETE FROM ${this.table} WHERE name IN (
        SELECT name FROM ${this.table} WHERE name IN (
          SELECT name FROM (
            SELECT name, since, sum(size) OVER (ORDER BY weight, since DESC, name) AS size FROM (
              SELECT name, since, size,
                sum(size) OVER (PARTITION BY about::json ->> 'visitor' ORDER BY since DESC, name) AS weight
              FROM (SELECT *, greatest(octet_length(data), ${minEntrySize}) AS size FROM ${this.table}) AS files
            ) AS weighed
          ) AS files
          WHERE since < now() - make_interval(secs => $1::float8) OR size > $2::float8
        ) FOR UPDATE SKIP LOCKED)`,
      [maxAge / 1000, maxSize],
    )
  }
}

/** With `isTemporary`, writing is faster, but the content is lost if the database server crashes. */
export function createTableStatements(table: string, isTemporary: boolean): Statement[] {
  return [
    {
      text: `CREATE ${isTemporary ? 'UNLOGGED' : ''} TABLE IF NOT EXISTS ${table}
        (name text PRIMARY KEY, about text NOT NULL, data bytea NOT NULL, since timestamptz NOT NULL)`,
    },
    ...(isTemporary ? [] : [countChangesOf(table)]),
  ]
}
