import { createHash } from 'node:crypto'
import { decoderFor } from '../formats/encodings'
import { isInDegrees } from '../formats/readGeoJson'
import { withSharedCorners } from '../geometry/Operation'
import { columnsOf, quote } from './columns'
import type Database from './Database'
import { isUncomputable, type Statement } from './Database'
import { countChangesOf, countingStatements } from './stamps'
import type Table from './Table'
import TableUnfit from './TableUnfit'
import toBinary from './wkb'

type Prepared = {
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
  const twin = names.find((name, index) => names.indexOf(name) < index)
  if (twin)
    throw new TableUnfit(twin, 'Two files in services/database/tables use this name. Rename one of them.')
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
  const rows = await database.query<Prepared>('TABLE prepared')
  const prepared = new Map(rows.map((row) => [row.name, row]))
  const completions: Statement[] = []
  const completed: Statement[] = []
  const edited: string[] = []
  for (const [index, table] of tables.entries()) {
    onProgress(`Preparing the data: ${table.name.replaceAll('_', ' ')} (${index + 1} of ${tables.length})`)
    const data = copyText(table)
    // `axis` only affects later edits, so it doesn't make this a different table.
    const known = (name: string, value: unknown) => (name === 'axis' ? undefined : value)
    const hash = createHash('sha1').update(
      JSON.stringify([table, creation(table), filling(table, [''], '')], known),
    )
    for (const text of data) hash.update(text)
    const made = hash.digest('hex')
    const before = prepared.get(table.name)
    if (before?.edited) {
      if (before.made_from !== made) edited.push(`"${table.name}"`)
      await database.transaction([
        ...(before.fields
          ? await changesOf(database, table, before.fields)
          : await renamesOf(database, table)),
        ...columnsOf(table).map(({ name, type, rule = '' }) => ({
          text: `ALTER TABLE ${quote(table.name)} ADD COLUMN IF NOT EXISTS ${quote(name)} ${type} ${rule}`,
        })),
        countChangesOf(table.name),
        ...noteFields(table),
      ])
    } else if (before?.made_from !== made) {
      // Values from other tables are filled in at the end.
      const { completion = [] } = table
      // Until that has happened, the table isn't marked as finished, so that an interrupted start creates it again.
      const fill = (shape?: string) => {
        const statements = filling(table, data, completion.length ? '' : made, shape).filter(
          (statement) => statement.data !== '',
        )
        // Don't drop another program's table with this name.
        const old = before ? [{ text: `DROP TABLE ${quote(table.name)}` }] : []
        return database.transaction([...old, ...creation(table), ...statements, ...noteFields(table)])
      }
      await fill().catch((error) => {
        if (!isUncomputable(error)) throw error
        return fill(`CASE WHEN ST_IsValid(shape) THEN shape ELSE ${withSharedCorners('shape')} END`)
      })
      completions.push(...completion.map((text) => ({ text })))
      if (completion.length)
        completed.push({
          text: 'UPDATE prepared SET made_from = $2 WHERE name = $1',
          parameters: [table.name, made],
        })
    }
  }
  if (completions.length) onProgress('Preparing the data: finishing up')
  for (const statement of completions) await database.transaction([statement])
  if (completed.length) await database.transaction(completed)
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

function noteFields(table: Table): Statement[] {
  const text = 'UPDATE prepared SET fields = $2 WHERE name = $1'
  return table.madeOf ? [{ text, parameters: [table.name, JSON.stringify(fieldsIn(table))] }] : []
}

const contents: Record<string, string> = {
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
  return format?.dateFormat?.includes('Time') ? 'times' : contents[type]
}

const readWestern = decoderFor('windows-1252')

/** Removes the columns that the new file lacks, or has with other content, if they are empty. */
async function changesOf(database: Database, table: Table, fields: string): Promise<Statement[]> {
  const now = fieldsIn(table)
  const former: typeof now = table.madeOf ? JSON.parse(fields) : []
  const formerNames: [string, string][] = []
  // Characters such as "€", dashes, and "š" in Western headings used to be stored incorrectly, and left out of names.
  for (const field of /[\x80-\x9f]/.test(fields) ? former : []) {
    if (!now.some(({ alias }) => alias === field.alias))
      field.alias = field.alias.replace(/[\x80-\x9f]/g, (sign) => readWestern(Buffer.from(sign, 'latin1')))
    const other = now.find((other) => other.alias === field.alias && contentOf(other) === contentOf(field))
    if (!other) continue
    formerNames.push([field.name, other.name])
    field.name = other.name
  }
  const outdated = former.filter(
    (field) =>
      !now.some(
        (other) =>
          other.name === field.name && other.alias === field.alias && contentOf(other) === contentOf(field),
      ),
  )
  const name = quote(table.name)
  for (const field of outdated) {
    const filled = `SELECT 1 AS found FROM ${name} WHERE ${quote(field.name)} IS NOT NULL LIMIT 1`
    if (!(await database.query(filled)).length) continue
    const other = now.find(({ alias }) => alias === field.alias)
    const change = other ? `contains ${contentOf(other)}, which don't match the existing data` : 'is missing'
    throw new TableUnfit(
      table.name,
      `It has been edited, and in the new file its column "${field.alias}" ${change}. Restore the previous file, or give the table another name to start with the new file and without the edits.`,
    )
  }
  const drops = outdated.map((field) => ({ text: `ALTER TABLE ${name} DROP COLUMN ${quote(field.name)}` }))
  return [...drops, ...(await renamesOf(database, { ...table, formerNames }))]
}

/** Renames columns that still have the names of an older version. */
async function renamesOf(database: Database, { name, formerNames = [] }: Table): Promise<Statement[]> {
  const there = await database.query<{ name: string }>(
    `SELECT attname AS name FROM pg_attribute WHERE attrelid = '${quote(name)}'::regclass`,
  )
  const moves = formerNames.filter(
    ([former, now]) => former !== now && there.some(({ name }) => name === former),
  )
  const rename = (from: string, to: string) => ({
    text: `ALTER TABLE ${quote(name)} RENAME COLUMN ${quote(from)} TO ${quote(to)}`,
  })
  // Use temporary names first, because another column may still have the new name.
  return [
    ...moves.map(([former], index) => rename(former, `former ${index}`)),
    ...moves.map(([, now], index) => rename(`former ${index}`, now)),
  ]
}

function creation(table: Table): Statement[] {
  const columns = columnsOf(table).map(({ name, type, rule = '' }) => `${quote(name)} ${type} ${rule}`)
  return [{ text: `CREATE TABLE ${quote(table.name)} (${columns.join(', ')})` }, countChangesOf(table.name)]
}

function filling(table: Table, texts: string[], made: string, shape = 'shape'): Statement[] {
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
      parameters: [table.name, made],
    },
  )
  return statements
}

/** Half the maximum length of a string. */
const longText = 2 ** 28

/** The records in the database's bulk format. The shapes of a city can be longer than one string. */
function copyText(table: Table): string[] {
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
      return typeof value === 'number' ? String(value) : escaped(value)
    })
    if (table.geometryType) {
      if (geometry && !isInDegrees(geometry.coordinates))
        throw new TableUnfit(
          table.name,
          `The coordinates of record ${id} aren't in degrees: ${JSON.stringify(geometry.coordinates).slice(0, 60)}`,
        )
      cells.push(geometry ? toBinary(geometry) : '\\N')
    }
    if (texts[0].length > longText) texts.unshift('')
    texts[0] += `${cells.join('\t')}\n`
  }
  return texts.reverse()
}

const escapes: Record<string, string> = { '\\': '\\\\', '\t': '\\t', '\n': '\\n', '\r': '\\r' }

function escaped(value: string): string {
  return value.replace(/[\\\t\n\r]/g, (character) => escapes[character])
}
