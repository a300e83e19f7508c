import { randomBytes } from 'node:crypto'
import type { LayerEntry } from '../catalog/types'
import { columnsOf, quote } from '../database/columns'
import type { Row } from '../database/Database'
import { objectId } from '../database/fields'
import type { Field, GeometryTypeName } from '../database/Table'
import type Area from '../layers/Area'
import Values from '../layers/Values'
import usualRenderers from '../maps/usualRenderers'
import type { Run } from '../processing/Task'
import ServiceFault from '../ServiceFault'
import portionsOf from '../turns/portionsOf'
import Analyst from './Analyst'
import type { Answers } from './answers'
import readLayer from './readLayer'
import type Sheet from './Sheet'

export interface Made {
  name: string
  geometryType?: GeometryTypeName
  /** Without the key. */
  fields: Field[]
  renderer?: object
  /** Gives every record: its shape if it has one, then its fields in their order. */
  select(values: Values): string
  /** The records to go through, or texts of lists with their values; the statement finds some at a time as `part`. */
  from?: Sheet | string[]
}

/** What the records of one statement may take, in milliseconds: the map's questions wait no longer. */
const patience = 150
/** Every table that a tool works with is named so. */
export const prefix = 'sheet_'

/** Whether a table may belong to a run that still goes on, maybe in another process. */
export function isInUse(table: string): boolean {
  return Date.now() - Number(/^sheet_(\d+)_/.exec(table)?.[1] ?? 0) < 3_600_000
}

const most = 200_000
const mostRows = 1_000_000

/** The tables of one run: what it has read, and what it makes of that. */
export default class Workspace {
  #tables = new Set<string>()

  constructor(
    readonly run: Run,
    /** Where the work is limited to, if it is. */
    readonly area?: Area,
  ) {}

  get database() {
    return this.run.context.database
  }

  /** The rows of a statement that finds some records of a sheet at a time as `part`. */
  async select<T extends Row>(sheet: Sheet, text: string): Promise<T[]> {
    const rows: T[] = []
    await this.inParts(sheet, async (begin, end) => {
      const part = `SELECT * FROM ${sheet.table} WHERE "OBJECTID" > $1 AND "OBJECTID" <= $2`
      const some = await this.database.query<T>(`WITH part AS (${part}) ${text}`, [begin, end])
      for (const row of some) rows.push(row)
      // Lines may be divided into any number of pieces.
      if (rows.length > mostRows) throw new ServiceFault(413, `"${sheet.name}" has too many details.`)
    })
    return rows
  }

  /** Has something worked out that goes through all places many times. */
  compare<Name extends keyof Answers>(name: Name, ...parameters: Parameters<Answers[Name]>) {
    return Analyst.of(this.database).ask(this.run.signal, name, ...parameters)
  }

  /** The records of a layer as a request names it. */
  read(text: string, parameter: string): Promise<Sheet> {
    return readLayer(this, text, parameter)
  }

  async make({ select, from, ...layer }: Made): Promise<Sheet> {
    this.run.signal.throwIfAborted()
    const sheet = await this.#create(layer)
    const columns = [...(sheet.geometryType ? ['shape'] : []), ...layer.fields.map(({ name }) => quote(name))]
    const insert = async (partOf?: (values: Values) => string) => {
      const values = new Values()
      const part = partOf ? `WITH part AS (${partOf(values)})` : ''
      const text = `INSERT INTO ${sheet.table} (${columns.join(', ')}) ${part} ${select(values)}`
      await this.database.query(text, values.list)
    }
    if (!from) await insert()
    else if (Array.isArray(from))
      for (const some of portionsOf(from, ({ length }) => length)) {
        this.run.signal.throwIfAborted()
        await insert(
          (values) =>
            `SELECT * FROM jsonb_array_elements(${values.add(`[${some}]`, 'text')}::jsonb) AS given(record)`,
        )
      }
    else
      await this.inParts(from, async (begin, end) => {
        await insert(
          (values) =>
            `SELECT * FROM ${from.table} WHERE "OBJECTID" > ${values.add(begin, 'int')} AND "OBJECTID" <= ${values.add(end, 'int')}`,
        )
        // What would be too much ends here, not when the disk is full.
        await this.#countOf(sheet)
      })
    return this.#finish(sheet)
  }

  /** Goes through the records of a sheet, as many at a time as don't hold up others. */
  async inParts({ count }: Sheet, work: (begin: number, end: number) => Promise<void>) {
    // One may already meet all of another layer's.
    let size = 1
    let told = Date.now()
    for (let begin = 0; begin < count; ) {
      this.run.signal.throwIfAborted()
      const end = Math.min(count, begin + size)
      const started = performance.now()
      await work(begin, end)
      const factor = patience / Math.max(1, performance.now() - started)
      size = Math.ceil(size * Math.max(0.2, Math.min(4, factor)))
      begin = end
      if (begin === count || Date.now() - told < 2000) continue
      told = Date.now()
      this.run.say(`${begin.toLocaleString('en')} of ${count.toLocaleString('en')} are done.`)
    }
  }

  async #create(layer: Omit<Made, 'select' | 'from'>): Promise<Sheet> {
    const { geometryType } = layer
    const table = `${prefix}${Date.now()}_${randomBytes(8).toString('hex')}`
    const fields = [objectId, ...layer.fields]
    const columns = columnsOf({ name: table, geometryType, fields, records: () => [] })
    this.#tables.add(table)
    await this.database.query(
      `CREATE TABLE ${table} (${columns.map(({ name, type, rule = '' }) => `${quote(name)} ${type} ${rule}`).join(', ')})`,
    )
    const renderer = layer.renderer ?? (geometryType && usualRenderers[geometryType])
    const displayField = layer.fields.find(({ type }) => type === 'corvaneFieldTypeString')?.name
    const type: LayerEntry['type'] = geometryType ? 'Feature Layer' : 'Table'
    return { ...layer, id: 0, type, table, fields, renderer, displayField, count: 0 }
  }

  async #finish(sheet: Sheet): Promise<Sheet> {
    const { table } = sheet
    if (sheet.geometryType) await this.database.query(`CREATE INDEX ON ${table} USING gist (shape)`)
    await this.database.query(`ANALYZE ${table}`)
    return { ...sheet, count: await this.#countOf(sheet) }
  }

  async #countOf({ name, table }: Sheet): Promise<number> {
    const [{ count }] = await this.database.query<{ count: number }>(
      `SELECT coalesce(max("OBJECTID"), 0)::int AS count FROM ${table}`,
    )
    if (count > most)
      throw new ServiceFault(400, `"${name}" has more than ${most.toLocaleString('en')} records.`)
    return count
  }

  /** A sheet that outlives the run. */
  keep({ table }: Sheet) {
    this.#tables.delete(table)
  }

  async close() {
    for (const table of this.#tables) await this.database.query(`DROP TABLE IF EXISTS ${table}`)
  }
}
