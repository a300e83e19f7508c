import { createHash } from 'node:crypto'
import { decoderFor } from '../formats/encodings'
import { isInDegrees } from '../formats/readGeoJson'
import restoreCutNames from '../formats/restoreCutNames'
import { withSharedCorners } from '../geometry/Operation'
import { columnsOf, quote } from './columns'
import type Database from './Database'
import { isGeometryFailure, type Statement } from './Database'
import { countChangesOf, countingStatements } from './stamps'
import type Table from './Table'
import TableNotUsable from './TableNotUsable'
import toBinary from './wkb'

type PreparedTable = {
  name: string
  made_from: string
  edited: boolean
  /** The columns of a table from a file. See `fieldsIn`. */
  fields: string | null
}

/**
 * Updates a database to match the tables. Edited tables keep their records, and only get the columns that they lack. A
 * table from a file has the columns of the current file. If that would hide existing data, the file is refused.
 */
export default async function prepare(
  database: Database,
  tables: Table[],
  onProgress: (text: string) => void,
): Promise<void> {
  const names = tables.map(({ name }) => name)
  const duplicate = names.find((name, index) => names.indexOf(name) < index)
  if (duplicate)
    throw new TableNotUsable(
      duplicate,
      'Two files in services/database/tables use this name. Rename one of them.',
    )
  await database.transaction([
    { text: 'CREATE TABLE IF NOT EXISTS prepared (name text PRIMARY KEY, made_from text, edited boolean)' },
    { text: 'ALTER TABLE prepared ADD COLUMN IF NOT EXISTS fields text' },
    {
      text: `CREATE TABLE IF NOT EXISTS attachments (id serial PRIMARY KEY, layer text NOT NULL,
        object_id integer NOT NULL, name text NOT NULL, type text NOT NULL, size integer NOT NULL)`,
    },
    // Older attachments are in files named after their IDs.
    { text: 'ALTER TABLE attachments ADD COLUMN IF NOT EXISTS file text' },
    // Null for users without an account.
    { text: 'ALTER TABLE attachments ADD COLUMN IF NOT EXISTS sender text' },
    { text: 'CREATE INDEX IF NOT EXISTS attachments_place ON attachments (layer, object_id)' },
    ...countingStatements,
    countChangesOf('attachments'),
    // To restore deleted records with their IDs, and earlier values of any record.
    {
      text: `CREATE TABLE IF NOT EXISTS former_records (number bigserial PRIMARY KEY, layer text NOT NULL,
        global_id uuid NOT NULL, object_id integer NOT NULL, state jsonb)`,
    },
    { text: 'ALTER TABLE former_records ADD COLUMN IF NOT EXISTS created jsonb' },
    { text: 'CREATE INDEX IF NOT EXISTS former_records_ids ON former_records (global_id)' },
    { text: 'CREATE TABLE IF NOT EXISTS kept_results (item text PRIMARY KEY, service text NOT NULL)' },
    // Two processes may save results with the same name at the same time.
    {
      text: `CREATE UNIQUE INDEX IF NOT EXISTS kept_results_name ON kept_results ((service::json->>'name'))`,
    },
    countChangesOf('kept_results'),
  ])
  const rows = await database.query<PreparedTable>('TABLE prepared')
  const prepared = new Map(rows.map((row) => [row.name, row]))
  const completions: Statement[] = []
  const markers: Statement[] = []
  const edited: string[] = []
  for (const [index, table] of tables.entries()) {
    onProgress(`Preparing the data: ${table.name.replaceAll('_', ' ')} (${index + 1} of ${tables.length})`)
    const data = formatRecords(table)
    // `axis` only affects later edits, so it doesn't make this a different table.
    const withoutAxis = (name: string, value: unknown) => (name === 'axis' ? undefined : value)
    const hash = createHash('sha1').update(
      JSON.stringify([table, createStatements(table), fillStatements(table, [''], '')], withoutAxis),
    )
    for (const text of data) hash.update(text)
    const version = hash.digest('hex')
    const existing = prepared.get(table.name)
    if (existing?.edited) {
      if (existing.made_from !== version) edited.push(`"${table.name}"`)
      await database.transaction([
        ...(existing.fields
          ? await changesOf(database, table, existing.fields)
          : await renamesOf(database, table)),
        ...columnsOf(table).map(({ name, type, constraint = '' }) => ({
          text: `ALTER TABLE ${quote(table.name)} ADD COLUMN IF NOT EXISTS ${quote(name)} ${type} ${constraint}`,
        })),
        countChangesOf(table.name),
        ...fieldsStatements(table),
      ])
    } else if (existing?.made_from !== version) {
      // Values from other tables are filled in at the end.
      const { completion = [] } = table
      // Until that has happened, the table isn't marked as finished, so that an interrupted start creates it again.
      const createTable = (shape?: string) => {
        const statements = fillStatements(table, data, completion.length ? '' : version, shape).filter(
          (statement) => statement.data !== '',
        )
        // Don't drop another program's table with this name.
        const old = existing ? [{ text: `DROP TABLE ${quote(table.name)}` }] : []
        return database.transaction([
          ...old,
          ...createStatements(table),
          ...statements,
          ...fieldsStatements(table),
        ])
      }
      await createTable().catch((error) => {
        if (!isGeometryFailure(error)) throw error
        return createTable(`CASE WHEN ST_IsValid(shape) THEN shape ELSE ${withSharedCorners('shape')} END`)
      })
      completions.push(...completion.map((text) => ({ text })))
      if (completion.length)
        markers.push({
          text: 'UPDATE prepared SET made_from = $2 WHERE name = $1',
          parameters: [table.name, version],
        })
    }
  }
  if (completions.length) onProgress('Preparing the data: finishing up')
  for (const statement of completions) await database.transaction([statement])
  if (markers.length) await database.transaction(markers)
  if (edited.length)
    onProgress(
      `${edited.join(', ')} has been edited. The edited data is kept, and the new initial data is ignored.`,
    )
  // Later, this would delay users who open a map.
  await database.query('VACUUM ANALYZE')
}

/** The columns of a table, to compare them with those of the file's next version. */
function fieldsIn({ fields, geometryType }: Table) {
  const columns = fields.map(({ name, alias, type, format }) => ({ name, alias, type, format }))
  return [
    ...columns,
    ...(geometryType ? [{ name: 'shape', alias: 'shape', type: geometryType, format: undefined }] : []),
  ]
}

function fieldsStatements(table: Table): Statement[] {
  const text = 'UPDATE prepared SET fields = $2 WHERE name = $1'
  return table.madeOf ? [{ text, parameters: [table.name, JSON.stringify(fieldsIn(table))] }] : []
}

const contentNames: Record<string, string> = {
  corvaneFieldTypeString: 'text values',
  corvaneFieldTypeInteger: 'whole numbers',
  corvaneFieldTypeDouble: 'decimals',
  corvaneFieldTypeDate: 'dates',
  corvaneGeometryPoint: 'points',
  corvaneGeometryMultipoint: 'groups of points',
  corvaneGeometryPolyline: 'lines',
  corvaneGeometryPolygon: 'areas',
}

function contentOf({ type, format }: ReturnType<typeof fieldsIn>[number]): string {
  return format?.dateFormat?.includes('Time') ? 'times' : contentNames[type]
}

const decodeWestern = decoderFor('windows-1252')
const westernCharacters = decodeWestern(Uint8Array.from({ length: 256 }, (_, byte) => byte))

/**
 * Corrects column names from GeoJSON in UTF-8. If a name had been cut in the middle of a character, the file used to be
 * read as Western text.
 */
function restoreNames(names: string[]): string[] {
  // The last name shows that the text is UTF-8.
  const text = JSON.stringify([...names, 'Ã¤'].map((name) => ({ [name]: 0 })))
  const data = Uint8Array.from(text, (character) => westernCharacters.indexOf(character))
  const columns: object[] = JSON.parse(Buffer.from(restoreCutNames(data)).toString())
  return columns.flatMap(Object.keys)
}

/** Removes the columns that the new file lacks, or has with other content, if they are empty. */
async function changesOf(database: Database, table: Table, fields: string): Promise<Statement[]> {
  const current = fieldsIn(table)
  const former: typeof current = table.madeOf ? JSON.parse(fields) : []
  const formerNames: [string, string][] = []
  const isCurrent = (name: string) => current.some(({ alias }) => alias === name)
  const restoredNames = restoreNames(former.map(({ alias }) => alias))
  const hasOldNames = former.some(({ alias }, index) => !isCurrent(alias) && isCurrent(restoredNames[index]))
  // Characters such as "€", dashes, and "š" in Western headings used to be stored incorrectly, and left out of names.
  for (const [index, field] of hasOldNames || /[\x80-\x9f]/.test(fields) ? former.entries() : []) {
    if (!isCurrent(field.alias))
      field.alias = isCurrent(restoredNames[index])
        ? restoredNames[index]
        : field.alias.replace(/[\x80-\x9f]/g, (character) => decodeWestern(Buffer.from(character, 'latin1')))
    const other = current.find(
      (other) => other.alias === field.alias && contentOf(other) === contentOf(field),
    )
    if (!other) continue
    formerNames.push([field.name, other.name])
    field.name = other.name
  }
  const outdated = former.filter(
    (field) =>
      !current.some(
        (other) =>
          other.name === field.name && other.alias === field.alias && contentOf(other) === contentOf(field),
      ),
  )
  const name = quote(table.name)
  for (const field of outdated) {
    const valueQuery = `SELECT 1 AS found FROM ${name} WHERE ${quote(field.name)} IS NOT NULL LIMIT 1`
    if (!(await database.query(valueQuery)).length) continue
    const other = current.find(({ alias }) => alias === field.alias)
    const change = other ? `contains ${contentOf(other)}, which don't match the existing data` : 'is missing'
    throw new TableNotUsable(
      table.name,
      `It has been edited, and in the new file its column "${field.alias}" ${change}. Restore the previous file, or give the table another name to start with the new file and without the edits.`,
    )
  }
  const drops = outdated.map((field) => ({ text: `ALTER TABLE ${name} DROP COLUMN ${quote(field.name)}` }))
  return [...drops, ...(await renamesOf(database, { ...table, formerNames }))]
}

/** Renames columns that still have the names of an older version. */
async function renamesOf(database: Database, { name, formerNames = [] }: Table): Promise<Statement[]> {
  const columns = await database.query<{ name: string }>(
    `SELECT attname AS name FROM pg_attribute WHERE attrelid = '${quote(name)}'::regclass`,
  )
  const renames = formerNames.filter(
    ([former, current]) => former !== current && columns.some(({ name }) => name === former),
  )
  const rename = (from: string, to: string) => ({
    text: `ALTER TABLE ${quote(name)} RENAME COLUMN ${quote(from)} TO ${quote(to)}`,
  })
  // Use temporary names first, because another column may still have the new name.
  return [
    ...renames.map(([former], index) => rename(former, `former ${index}`)),
    ...renames.map(([, current], index) => rename(`former ${index}`, current)),
  ]
}

function createStatements(table: Table): Statement[] {
  const columns = columnsOf(table).map(
    ({ name, type, constraint = '' }) => `${quote(name)} ${type} ${constraint}`,
  )
  return [{ text: `CREATE TABLE ${quote(table.name)} (${columns.join(', ')})` }, countChangesOf(table.name)]
}

function fillStatements(table: Table, texts: string[], version: string, shape = 'shape'): Statement[] {
  const name = quote(table.name)
  const columns = columnsOf(table)
    .filter((column) => !column.automatic)
    .map((column) => quote(column.name))
  const text = `COPY ${name} (${columns.join(', ')}) FROM '/dev/blob'`
  const statements: Statement[] = texts.map((data) => ({ text, data }))
  if (table.geometryType === 'corvaneGeometryPolygon') {
    // Repair all areas: the database can't always tell which ones are invalid, and fails at these later. Its default
    // method fails for some of the counties.
    statements.push({
      text: `UPDATE ${name} SET shape = ST_ForcePolygonCW(ST_CollectionExtract(ST_MakeValid(${shape}, 'method=structure'), 3))`,
    })
  }
  if (table.geometryType) {
    statements.push({ text: `CREATE INDEX ON ${name} USING gist (shape)` })
  }
  statements.push(
    {
      text: `SELECT setval(pg_get_serial_sequence($1::text, 'OBJECTID'), (SELECT greatest(max("OBJECTID"), 1) FROM ${name}))`,
      parameters: [name],
    },
    {
      text: `INSERT INTO prepared VALUES ($1, $2, false)
        ON CONFLICT (name) DO UPDATE SET made_from = excluded.made_from, edited = false`,
      parameters: [table.name, version],
    },
  )
  return statements
}

/** Half the maximum length of a string. */
const maxChunkLength = 2 ** 28

/** The records in the database's bulk format. The shapes of a city can be longer than one string. */
function formatRecords(table: Table): string[] {
  const fields = table.fields.filter(({ type, computed }) => type !== 'corvaneFieldTypeGlobalID' && !computed)
  const texts = ['']
  let id = 0
  for (const { attributes, geometry } of table.records()) {
    id++
    const cells = fields.map((field) => {
      if (field.type === 'corvaneFieldTypeOID') return String(id)
      const value = attributes[field.name] ?? null
      if (value === null) return '\\N'
      if (field.type === 'corvaneFieldTypeDate') return new Date(value).toISOString().slice(0, -1)
      return typeof value === 'number' ? String(value) : escapeText(value)
    })
    if (table.geometryType) {
      if (geometry && !isInDegrees(geometry.coordinates))
        throw new TableNotUsable(
          table.name,
          `The coordinates of record ${id} aren't in degrees: ${JSON.stringify(geometry.coordinates).slice(0, 60)}`,
        )
      cells.push(geometry ? toBinary(geometry) : '\\N')
    }
    if (texts[0].length > maxChunkLength) texts.unshift('')
    texts[0] += `${cells.join('\t')}\n`
  }
  return texts.reverse()
}

const escapes: Record<string, string> = { '\\': '\\\\', '\t': '\\t', '\n': '\\n', '\r': '\\r' }

function escapeText(value: string): string {
  return value.replace(/[\\\t\n\r]/g, (character) => escapes[character])
}
