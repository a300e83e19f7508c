import { randomBytes } from 'node:crypto'
import type { LayerEntry } from '../catalog/types'
import { columnsOf, quote } from '../database/columns'
import { objectId } from '../database/fields'
import type { Field, GeometryTypeName } from '../database/Table'
import type Area from '../layers/Area'
import Values from '../layers/Values'
import usualRenderers from '../maps/usualRenderers'
import type { Run } from '../processing/Task'
import ServiceFault from '../ServiceFault'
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
  /** The records to go through; the statement finds them some at a time as `part`. */
  from?: Sheet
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

  /** The records of a layer as a request names it. */
  read(text: string, parameter: string): Promise<Sheet> {
    return readLayer(this, text, parameter)
  }

  async make({ select, from, ...layer }: Made): Promise<Sheet> {
    this.run.signal.throwIfAborted()
    const sheet = await this.#create(layer)
    const columns = [...(sheet.geometryType ? ['shape'] : []), ...layer.fields.map(({ name }) => quote(name))]
    const insert = async (begin?: number, end?: number) => {
      const values = new Values()
      const part = from
        ? `WITH part AS (SELECT * FROM ${from.table} WHERE "OBJECTID" > ${values.add(begin, 'int')} AND "OBJECTID" <= ${values.add(end, 'int')})`
        : ''
      const text = `INSERT INTO ${sheet.table} (${columns.join(', ')}) ${part} ${select(values)}`
      await this.database.query(text, values.list)
    }
    if (!from) await insert()
    else
      await this.#inParts(from, async (begin, end) => {
        await insert(begin, end)
        // What would be too much ends here, not when the disk is full.
        await this.#countOf(sheet)
      })
    return this.#finish(sheet)
  }

  /** Goes through the records of a sheet, as many at a time as don't hold up others. */
  async #inParts({ count }: Sheet, work: (begin: number, end: number) => Promise<void>) {
    let size = 50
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
