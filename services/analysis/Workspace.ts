import { randomBytes } from 'node:crypto'
import type { LayerEntry } from '../catalog/types'
import { columnsOf, quote } from '../database/columns'
import { type default as Database, DatabaseError, type Row } from '../database/Database'
import { integer, objectId } from '../database/fields'
import type { Field, GeometryTypeName } from '../database/Table'
import type Area from '../layers/Area'
import Values from '../layers/Values'
import usualRenderers from '../maps/usualRenderers'
import type { Run } from '../processing/Task'
import ServiceFault from '../ServiceFault'
import timeOf from '../turns/timeOf'
import Analyst from './Analyst'
import type { Answers } from './answers'
import { dataFields } from './fields'
import readLayer from './readLayer'
import { columnOf, recordsOf } from './records'
import type { Column, default as Sheet } from './Sheet'

interface Layer {
  name: string
  geometryType?: GeometryTypeName
  /** All fields except the key. */
  fields: Column[]
  renderer?: object
}

export interface Made extends Layer {
  /** The statement that selects all records: the shape, if there is one, and then the fields in order. */
  select(values: Values): string
  /** The sheet to process in batches. The statement reads each batch as `part`. */
  from?: Sheet
}

interface Taken extends Layer {
  /** The SQL that converts a shape from its text. */
  place?(text: string): string
  /** Leaves out records outside this area. */
  area?: Area
}

/**
 * Passes on records from elsewhere, in several JSON texts. Each is a list of records, and each record a list of its
 * shape and its values.
 */
type Give = (take: (records: string) => Promise<void>) => Promise<unknown>

/**
 * Milliseconds for each batch of records. In between, users see the progress, and other requests can read the tables.
 */
const patience = 150
/** The names of all tables that tools work with start with this. */
export const prefix = 'sheet_'

/** Whether a table may belong to a run that is still in progress, maybe in another process. */
export function isInUse(table: string): boolean {
  return Date.now() - Number(/^sheet_(\d+)_/.exec(table)?.[1] ?? 0) < 3_600_000
}

const most = 200_000
/** The size in bytes up to which a shape is copied as a whole. */
const largest = 4_000_000
const mostRows = 1_000_000

/** The tables of one run: what it has read, and what it creates from that. */
export default class Workspace {
  #tables = new Set<string>()

  constructor(
    readonly run: Run,
    readonly database: Database,
    /** The area that the analysis is limited to, if any. */
    readonly area?: Area,
  ) {}

  /** The rows of a statement that reads the records of a sheet in batches, as `part`. */
  async select<T extends Row>(sheet: Sheet, text: string): Promise<T[]> {
    const rows: T[] = []
    await this.inParts(sheet, async (begin, end) => {
      const some = await this.database.query<T>(partOf(sheet) + text, [begin, end])
      for (const row of some) rows.push(row)
      // Lines can be divided into any number of pieces.
      if (rows.length > mostRows)
        throw new ServiceFault(413, `"${sheet.name}" is too detailed. Generalize its features and try again.`)
    })
    return rows
  }

  /** Runs a function that compares many places, in the thread for analyses. */
  compare<Name extends keyof Answers>(name: Name, ...parameters: Parameters<Answers[Name]>) {
    return Analyst.of(this.run.context.database).ask(this.run.signal, name, ...parameters)
  }

  /** Reads a layer that a request specifies. */
  read(text: string, parameter: string): Promise<Sheet> {
    return readLayer(this, text, parameter)
  }

  async make({ select, from, ...layer }: Made): Promise<Sheet> {
    this.run.signal.throwIfAborted()
    const sheet = await this.#create(layer)
    const insert = async (...range: number[]) => {
      const values = new Values()
      values.list.push(...range)
      await this.#insert(sheet, (from ? partOf(from) : '') + select(values), values)
    }
    await (from ? this.inParts(from, insert) : insert())
    return this.#finish(sheet)
  }

  /** Creates a sheet with records from elsewhere. */
  async take({ place = asIs, area, ...layer }: Taken, give: Give): Promise<Sheet> {
    const sheet = await this.#create(layer)
    const columns = layer.fields.map(({ type }, index) => columnOf(type, index + 1))
    if (layer.geometryType) columns.unshift(`${place('(record->>0)')} AS shape`)
    await give(async (records) => {
      this.run.signal.throwIfAborted()
      const values = new Values()
      const list = `jsonb_array_elements(${values.add(records, 'text')}::jsonb) AS list(record)`
      const inside =
        area && layer.geometryType && `ST_Intersects(shape, ${values.add(area.shape, 'geometry')})`
      const select = `SELECT * FROM (SELECT ${columns.join(', ')} FROM ${list} OFFSET 0) AS records WHERE ${inside || 'true'}`
      await this.#insert(sheet, select, values)
    })
    return this.#finish(sheet)
  }

  async #insert(sheet: Sheet, select: string, values: Values) {
    const { table, geometryType, fields } = sheet
    const columns = [...(geometryType ? ['shape'] : []), ...fields.slice(1).map(({ name }) => quote(name))]
    const insert = `INSERT INTO ${table} (${columns.join(', ')}) ${select} RETURNING "OBJECTID"`
    const [{ count }] = await this.database.query<{ count: number }>(
      `WITH made AS (${insert}) SELECT coalesce(max("OBJECTID"), 0) AS count FROM made`,
      values.list,
    )
    // Stop at too many records, not when the disk is full.
    if (count > most)
      throw new ServiceFault(400, `"${sheet.name}" has more than ${most.toLocaleString('en')} records.`)
  }

  /**
   * Copies a sheet from another database. Reading a shape with a million vertices would take long, so large ones are
   * copied in pieces, and put together here.
   */
  async copy(sheet: Sheet, from: Workspace): Promise<Sheet> {
    const size = sheet.geometryType ? 'max(ST_MemSize(shape))' : '0'
    const [{ isLarge }] = await from.database.query(
      `SELECT ${size} > ${largest} AS "isLarge" FROM ${sheet.table}`,
    )
    if (!isLarge) return this.#bring(sheet, from)
    const pieces = await from.make({
      ...sheet,
      fields: [integer('PIECE_OF', 'Piece of')],
      from: sheet,
      select:
        () => `SELECT ST_Collect(piece.geom ORDER BY piece.path), "OBJECTID" FROM part, ST_Dump(part.shape) AS piece
        GROUP BY "OBJECTID", piece.path[1] / 1000 ORDER BY "OBJECTID", piece.path[1] / 1000`,
    })
    const { table } = await this.#bring(pieces, from)
    const copy = await this.#bring(sheet, from, { ...sheet, geometryType: undefined })
    const shape = `SELECT ST_CollectionHomogenize(ST_Collect(shape ORDER BY "OBJECTID")) FROM ${table}`
    await this.inParts(copy, async (...range) => {
      const text = `UPDATE ${copy.table} AS copy SET shape = (${shape} WHERE "PIECE_OF" = copy."OBJECTID") FROM part`
      await this.database.query(`${partOf(copy)} ${text} WHERE part."OBJECTID" = copy."OBJECTID"`, range)
    })
    return copy
  }

  #bring(sheet: Sheet, { database }: Workspace, brought = sheet): Promise<Sheet> {
    const text = `${partOf(sheet)} SELECT ${recordsOf(brought)} AS records FROM part`
    return this.take({ ...sheet, fields: dataFields(sheet) }, (take) =>
      this.inParts(sheet, async (...range) => {
        const [{ records }] = await database.query<{ records: string }>(text, range)
        await take(records)
      }),
    )
  }

  /** Processes the records of a sheet, in batches that are small enough not to delay others. */
  async inParts({ count }: Sheet, work: (begin: number, end: number) => Promise<void>) {
    // Start with a single record, because it may already meet all records of another layer.
    let size = 1
    let told = Date.now()
    for (let begin = 0; begin < count; ) {
      this.run.signal.throwIfAborted()
      const end = Math.min(count, begin + size)
      const time = await timeOf(() => work(begin, end))
      size = Math.ceil(size * Math.max(0.2, Math.min(4, patience / Math.max(1, time))))
      begin = end
      if (begin === count || Date.now() - told < 2000) continue
      told = Date.now()
      this.run.say(`${begin.toLocaleString('en')} of ${count.toLocaleString('en')} records processed.`)
    }
  }

  async #create(layer: Layer): Promise<Sheet> {
    const { geometryType } = layer
    const table = `${prefix}${Date.now()}_${randomBytes(8).toString('hex')}`
    const fields = [objectId, ...layer.fields]
    const columns = columnsOf({ name: table, geometryType, fields, records: () => [] })
    this.#tables.add(table)
    await this.database.query(
      `CREATE TABLE ${table} (${columns.map(({ name, type, rule = '' }) => `${quote(name)} ${type} ${rule}`).join(', ')})`,
    )
    // Compressing a shape with a million vertices takes seconds.
    if (geometryType) await this.database.query(`ALTER TABLE ${table} ALTER shape SET STORAGE EXTERNAL`)
    const renderer = layer.renderer ?? (geometryType && usualRenderers[geometryType])
    const displayField = layer.fields.find(({ type }) => type === 'corvaneFieldTypeString')?.name
    const type: LayerEntry['type'] = geometryType ? 'Feature Layer' : 'Table'
    return { ...layer, id: 0, type, table, fields, renderer, displayField, count: 0 }
  }

  async #finish(sheet: Sheet): Promise<Sheet> {
    const { table } = sheet
    if (sheet.geometryType) await this.database.query(`CREATE INDEX ON ${table} USING gist (shape)`)
    await this.database.query(`ANALYZE ${table}`)
    const [{ count }] = await this.database.query<{ count: number }>(
      `SELECT coalesce(max("OBJECTID"), 0) AS count FROM ${table}`,
    )
    return { ...sheet, count }
  }

  /** Renames the columns of a result to the original names of their fields. */
  async finish(sheet: Sheet): Promise<Sheet> {
    const fields: Field[] = []
    for (const { outside = '', ...field } of sheet.fields) {
      const { name } = field
      if (outside && outside !== name) {
        try {
          await this.database.query(`ALTER TABLE ${sheet.table} RENAME ${quote(name)} TO ${quote(outside)}`)
          field.name = outside
        } catch (error) {
          // Every table has system columns, and their names are taken.
          if (!(error instanceof DatabaseError && error.code === '42701')) throw error
        }
      }
      fields.push(field)
    }
    const shown = sheet.fields.findIndex(({ name }) => name === sheet.displayField)
    return { ...sheet, fields, displayField: fields[shown]?.name }
  }

  /** Keeps a sheet after the run. */
  keep({ table }: Sheet) {
    this.#tables.delete(table)
  }

  async close() {
    for (const table of this.#tables) await this.database.query(`DROP TABLE IF EXISTS ${table}`)
  }
}

/** Some records of a sheet as `part`: those between the statement's first two parameters. */
function partOf({ table }: Sheet): string {
  return `WITH part AS (SELECT * FROM ${table} WHERE "OBJECTID" > $1::int AND "OBJECTID" <= $2::int) `
}

const asIs = (text: string) => `${text}::geometry`
