import { randomBytes } from 'node:crypto'
import type { LayerEntry } from '../catalog/types'
import { columnsOf, quote } from '../database/columns'
import { type default as Database, DatabaseError, type Row } from '../database/Database'
import { integer, objectId } from '../database/fields'
import type { Field, GeometryTypeName } from '../database/Table'
import type Area from '../layers/Area'
import Values from '../layers/Values'
import defaultRenderers from '../maps/defaultRenderers'
import type { Run } from '../processing/Task'
import ServiceFault from '../ServiceFault'
import measureTime from '../turns/measureTime'
import type { default as AnalysisTable, Column } from './AnalysisTable'
import AnalysisThread from './AnalysisThread'
import { dataFields } from './fields'
import type { Handlers } from './handlers'
import readLayer from './readLayer'
import { columnOf, recordsOf } from './records'

interface Layer {
  name: string
  geometryType?: GeometryTypeName
  /** All fields except the key. */
  fields: Column[]
  /** The original name of the field that names the records. By default, it is the first one with text. */
  displayField?: string
  renderer?: object
}

export interface TableQuery extends Layer {
  /** The statement that selects all records: the shape, if there is one, and then the fields in order. */
  select(values: Values): string
  /** The table to process in batches. The statement reads each batch as `part`. */
  from?: AnalysisTable
}

interface TableImport extends Layer {
  /** The SQL that converts a shape from its text. */
  parseShape?(text: string): string
  /** Leaves out records outside this area. */
  area?: Area
}

/**
 * Passes on records from elsewhere, in several JSON texts. Each is a list of records, and each record a list of its
 * shape and its values.
 */
type RecordSource = (addRecords: (records: string) => Promise<void>) => Promise<unknown>

/**
 * Milliseconds for each batch of records. In between, users see the progress, and other requests can read the tables.
 */
const batchTime = 150
/** The names of all tables that tools work with start with this. */
export const tablePrefix = 'sheet_'

/** Whether a table may belong to a run that is still in progress, maybe in another process. */
export function isInUse(table: string): boolean {
  return Date.now() - Number(/^sheet_(\d+)_/.exec(table)?.[1] ?? 0) < 3_600_000
}

const maxRecords = 200_000
/** The size in bytes up to which a shape is copied as a whole. */
const maxShapeSize = 4_000_000
const maxRows = 1_000_000

/** The tables of one run: what it has read, and what it creates from that. */
export default class Workspace {
  #tables = new Set<string>()

  constructor(
    readonly run: Run,
    readonly database: Database,
    /** The area that the analysis is limited to, if any. */
    readonly area?: Area,
  ) {}

  /** The rows of a statement that reads the records of a table in batches, as `part`. */
  async select<T extends Row>(input: AnalysisTable, text: string): Promise<T[]> {
    const rows: T[] = []
    await this.forEachBatch(input, async (begin, end) => {
      const batch = await this.database.query<T>(batchClause(input) + text, [begin, end])
      for (const row of batch) rows.push(row)
      // Lines can be divided into any number of pieces.
      if (rows.length > maxRows)
        throw new ServiceFault(413, `"${input.name}" is too detailed. Generalize its features and try again.`)
    })
    return rows
  }

  /** Runs a function from `handlers.ts` in the analysis thread. */
  runInThread<Name extends keyof Handlers>(name: Name, ...parameters: Parameters<Handlers[Name]>) {
    return AnalysisThread.of(this.run.context.database).run(this.run.signal, name, ...parameters)
  }

  /** Reads a layer that a request specifies. */
  read(text: string, parameter: string): Promise<AnalysisTable> {
    return readLayer(this, text, parameter)
  }

  async createTable({ select, from, ...layer }: TableQuery): Promise<AnalysisTable> {
    this.run.signal.throwIfAborted()
    const created = await this.#create(layer)
    const insert = async (...range: number[]) => {
      const values = new Values()
      values.list.push(...range)
      await this.#insert(created, (from ? batchClause(from) : '') + select(values), values)
    }
    await (from ? this.forEachBatch(from, insert) : insert())
    return this.#finish(created)
  }

  /** Creates a table with records from elsewhere. */
  async importTable(
    { parseShape = toGeometry, area, ...layer }: TableImport,
    source: RecordSource,
  ): Promise<AnalysisTable> {
    const created = await this.#create(layer)
    const columns = layer.fields.map(({ type }, index) => columnOf(type, index + 1))
    if (layer.geometryType) columns.unshift(`${parseShape('(record->>0)')} AS shape`)
    await source(async (records) => {
      this.run.signal.throwIfAborted()
      const values = new Values()
      const list = `jsonb_array_elements(${values.add(records, 'text')}::jsonb) AS list(record)`
      const inside =
        area && layer.geometryType && `ST_Intersects(shape, ${values.add(area.shape, 'geometry')})`
      const select = `SELECT * FROM (SELECT ${columns.join(', ')} FROM ${list} OFFSET 0) AS records WHERE ${inside || 'true'}`
      await this.#insert(created, select, values)
    })
    return this.#finish(created)
  }

  async #insert(target: AnalysisTable, select: string, values: Values) {
    const { table, geometryType, fields } = target
    const columns = [...(geometryType ? ['shape'] : []), ...fields.slice(1).map(({ name }) => quote(name))]
    const insert = `INSERT INTO ${table} (${columns.join(', ')}) ${select} RETURNING "OBJECTID"`
    const [{ count }] = await this.database.query<{ count: number }>(
      `WITH inserted AS (${insert}) SELECT coalesce(max("OBJECTID"), 0) AS count FROM inserted`,
      values.list,
    )
    // Stop at too many records, not when the disk is full.
    if (count > maxRecords)
      throw new ServiceFault(
        400,
        `"${target.name}" has more than ${maxRecords.toLocaleString('en')} records.`,
      )
  }

  /**
   * Copies a table from another database. Reading a shape with a million vertices would take long, so large ones are
   * copied in pieces, and put together here.
   */
  async copy(source: AnalysisTable, from: Workspace): Promise<AnalysisTable> {
    const size = source.geometryType ? 'max(ST_MemSize(shape))' : '0'
    const [{ isLarge }] = await from.database.query(
      `SELECT ${size} > ${maxShapeSize} AS "isLarge" FROM ${source.table}`,
    )
    if (!isLarge) return this.#copyRecords(source, from)
    const pieces = await from.createTable({
      ...source,
      fields: [integer('PIECE_OF', 'Piece of')],
      from: source,
      select:
        () => `SELECT ST_Collect(piece.geom ORDER BY piece.path), "OBJECTID" FROM part, ST_Dump(part.shape) AS piece
        GROUP BY "OBJECTID", piece.path[1] / 1000 ORDER BY "OBJECTID", piece.path[1] / 1000`,
    })
    const { table } = await this.#copyRecords(pieces, from)
    const copy = await this.#copyRecords(source, from, { ...source, geometryType: undefined })
    const shape = `SELECT ST_CollectionHomogenize(ST_Collect(shape ORDER BY "OBJECTID")) FROM ${table}`
    await this.forEachBatch(copy, async (...range) => {
      const text = `UPDATE ${copy.table} AS copy SET shape = (${shape} WHERE "PIECE_OF" = copy."OBJECTID") FROM part`
      await this.database.query(`${batchClause(copy)} ${text} WHERE part."OBJECTID" = copy."OBJECTID"`, range)
    })
    return copy
  }

  #copyRecords(source: AnalysisTable, { database }: Workspace, layer = source): Promise<AnalysisTable> {
    const text = `${batchClause(source)} SELECT ${recordsOf(layer)} AS records FROM part`
    return this.importTable({ ...source, fields: dataFields(source) }, (addRecords) =>
      this.forEachBatch(source, async (...range) => {
        const [{ records }] = await database.query<{ records: string }>(text, range)
        await addRecords(records)
      }),
    )
  }

  /** Processes the records of a table, in batches that are small enough not to delay others. */
  async forEachBatch({ count }: AnalysisTable, processBatch: (begin: number, end: number) => Promise<void>) {
    // Start with a single record, because it may already meet all records of another layer.
    let size = 1
    let lastReportAt = Date.now()
    for (let begin = 0; begin < count; ) {
      this.run.signal.throwIfAborted()
      const end = Math.min(count, begin + size)
      const time = await measureTime(() => processBatch(begin, end))
      size = Math.ceil(size * Math.max(0.2, Math.min(4, batchTime / Math.max(1, time))))
      begin = end
      if (begin === count || Date.now() - lastReportAt < 2000) continue
      lastReportAt = Date.now()
      this.run.info(`${begin.toLocaleString('en')} of ${count.toLocaleString('en')} records processed.`)
    }
  }

  async #create(layer: Layer): Promise<AnalysisTable> {
    const { geometryType } = layer
    const table = `${tablePrefix}${Date.now()}_${randomBytes(8).toString('hex')}`
    const fields = [objectId, ...layer.fields]
    const columns = columnsOf({ name: table, geometryType, fields, records: () => [] })
    this.#tables.add(table)
    await this.database.query(
      `CREATE TABLE ${table} (${columns.map(({ name, type, constraint = '' }) => `${quote(name)} ${type} ${constraint}`).join(', ')})`,
    )
    // Compressing a shape with a million vertices takes seconds.
    if (geometryType) await this.database.query(`ALTER TABLE ${table} ALTER shape SET STORAGE EXTERNAL`)
    const renderer = layer.renderer ?? (geometryType && defaultRenderers[geometryType])
    const textFields = layer.fields.filter(
      ({ type, isConverted }) => type === 'corvaneFieldTypeString' && !isConverted,
    )
    const declared = textFields.find(({ name, publicName = name }) => publicName === layer.displayField)
    const displayField = (declared ?? textFields[0])?.name
    const type: LayerEntry['type'] = geometryType ? 'Feature Layer' : 'Table'
    return { ...layer, id: 0, type, table, fields, renderer, displayField, count: 0 }
  }

  async #finish(created: AnalysisTable): Promise<AnalysisTable> {
    const { table } = created
    if (created.geometryType) await this.database.query(`CREATE INDEX ON ${table} USING gist (shape)`)
    await this.database.query(`ANALYZE ${table}`)
    const [{ count }] = await this.database.query<{ count: number }>(
      `SELECT coalesce(max("OBJECTID"), 0) AS count FROM ${table}`,
    )
    return { ...created, count }
  }

  /** Renames the columns of a result to the original names of their fields. */
  async restoreFieldNames(result: AnalysisTable): Promise<AnalysisTable> {
    const fields: Field[] = []
    for (const { publicName = '', sourceName, isConverted, ...field } of result.fields) {
      const { name } = field
      if (publicName && publicName !== name) {
        try {
          await this.database.query(
            `ALTER TABLE ${result.table} RENAME ${quote(name)} TO ${quote(publicName)}`,
          )
          field.name = publicName
        } catch (error) {
          // Every table has system columns, and their names are taken.
          if (!(error instanceof DatabaseError && error.code === '42701')) throw error
        }
      }
      fields.push(field)
    }
    const displayIndex = result.fields.findIndex(({ name }) => name === result.displayField)
    return { ...result, fields, displayField: fields[displayIndex]?.name }
  }

  /** Keeps a table after the run. */
  keep({ table }: AnalysisTable) {
    this.#tables.delete(table)
  }

  async close() {
    for (const table of this.#tables) await this.database.query(`DROP TABLE IF EXISTS ${table}`)
  }
}

/** Some records of a table as `part`: those between the statement's first two parameters. */
function batchClause({ table }: AnalysisTable): string {
  return `WITH part AS (SELECT * FROM ${table} WHERE "OBJECTID" > $1::int AND "OBJECTID" <= $2::int) `
}

const toGeometry = (text: string) => `${text}::geometry`
