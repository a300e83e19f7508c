import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { ValueFormat } from '../../rules/fields/fieldText'
import { findCoordinateColumns } from '../../rules/places/table'
import type { FileLayer } from '../formats/FileLayer'
import findDates from '../formats/findDates'
import readLayers from '../formats/readLayers'
import { globalId, objectId } from './fields'
import type Table from './Table'
import type { Field, Shape } from './Table'
import TableNotUsable from './TableNotUsable'

const projectFolder = fileURLToPath(new URL('../../', import.meta.url))

/** Creates a table from a GeoJSON file, or from a CSV file with columns for latitude and longitude. */
export default function fromFile(name: string, path: string): Table {
  // Every start needs the columns, and reading a large file takes minutes, so they are cached.
  const cachePath = getCachePath(name, resolve(projectFolder, path))
  let table: Omit<Table, 'records'>
  try {
    table = JSON.parse(readFileSync(cachePath, 'utf8'))
  } catch {
    // There is no cached table, or a power failure has left only half of it.
    console.log(`Reading ${path} ...`)
    table = read(name, path)
    writeCache(cachePath, JSON.stringify(table))
  }
  // Read the file again if the table has to be created. A large city's trees would otherwise stay in memory forever.
  return { ...table, records: () => read(name, path).records() }
}

function writeCache(cachePath: string, text: string) {
  try {
    mkdirSync(dirname(cachePath), { recursive: true })
    writeFileSync(cachePath, text)
  } catch {
    // The cache only saves time.
  }
}

/** The path of the cached table. It depends on the file, and on the code that reads it. */
function getCachePath(name: string, file: string): string {
  const { ctimeMs, mtimeMs, size } = statSync(file, { throwIfNoEntry: false }) ?? {}
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
  const hash = createHash('sha1').update(JSON.stringify([name, file, ctimeMs, mtimeMs, size, timeZone]))
  for (const folder of ['rules', 'services/formats', 'services/database'])
    for (const entry of readdirSync(join(projectFolder, folder), {
      recursive: true,
      encoding: 'utf8',
    }).sort()) {
      const path = join(folder, entry)
      if (/^(?!services.database.tables).*\.ts$/.test(path))
        hash.update(readFileSync(join(projectFolder, path)))
    }
  return join(projectFolder, 'node_modules/.cache/files', `${hash.digest('hex')}.json`)
}

function read(name: string, path: string): Table {
  const file = resolve(projectFolder, path)
  const createError = (reason: string) => new TableNotUsable(name, `${file}: ${reason}`)
  const load = () => {
    try {
      const data = readFileSync(file)
      const layers = readLayers(basename(path), data, undefined, true)
      layers.forEach(findDates)
      return { data, layers }
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      throw createError(code === 'ENOENT' ? 'The file doesn’t exist.' : message)
    }
  }
  const { data, layers } = load()
  const [{ kind, reference, fields: columns, features }] = layers
  if (layers.length > 1)
    throw createError('It has several types of shapes. Put points, lines and areas in separate files.')
  const { latitude, longitude } = findCoordinateColumns(columns.map(({ name }) => name))
  // Other formats specify their coordinate system. In a table, the numbers only show that they aren't degrees.
  if (reference || (!kind && latitude && longitude))
    throw createError('Its coordinates must be in degrees (WGS 84).')
  const fields = fieldsOf(columns, features)
  // Coordinate columns must follow their point when it moves. Otherwise, they would show the old location, even to
  // someone who creates the next file from them.
  const [xField, yField] = [longitude, latitude].map((column) =>
    fields.find(({ alias, type }) => alias === column && type === 'corvaneFieldTypeDouble'),
  )
  const matchesGeometry = ({ geometry, attributes }: (typeof features)[number]) => {
    const [east, north] = (geometry?.coordinates ?? []) as number[]
    const difference = [Number(attributes[longitude!]) - east, Number(attributes[latitude!]) - north]
    // Programs may round the columns or the geometry, by a meter at most.
    return !geometry || Math.hypot(...difference) < 1e-5
  }
  // Multipoints have no coordinates of their own, not even with a single point.
  if (kind === 'corvaneGeometryPoint' && xField && yField && features.every(matchesGeometry))
    [xField.axis, yField.axis] = ['X', 'Y']
  const hasTimes = fields.some(({ format }) => format?.dateFormat?.includes('Time'))
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
  return {
    name,
    geometryType: kind as Table['geometryType'],
    fields: [objectId, globalId, ...fields],
    formerNames: formerNamesOf(fields),
    madeOf: createHash('sha1')
      .update(data)
      .update(hasTimes ? timeZone : '')
      .digest('hex'),
    *records() {
      for (const { geometry, attributes } of features)
        yield {
          geometry: (geometry as Shape | null) ?? undefined,
          attributes: Object.fromEntries(
            fields.map(({ name, alias, type }) => {
              const value = attributes[alias]
              return [name, type === 'corvaneFieldTypeDate' && value ? toTimestamp(String(value)) : value]
            }),
          ),
        }
    },
  }
}

/**
 * A date without a time is stored as the hour when it is that date from Hawaii to New Zealand. Times are in this
 * machine's time zone.
 */
function toTimestamp(date: string): number {
  return Date.parse(date.includes('T') ? date : `${date}T10:00Z`)
}

/** Columns that every table has. Those after `shape` are the database's own. */
const reservedNames = ['objectid', 'globalid', 'shape', 'tableoid', 'ctid', 'xmin', 'xmax', 'cmin', 'cmax']
/** The database cuts off names after 63 bytes, and a number may be added. */
const maxNameBytes = 58

/** Gives fields names that conditions can contain. Users see the names from the file. */
function fieldsOf(columns: FileLayer['fields'], features: FileLayer['features']): Field[] {
  const names = makeUnique(
    columns.map(({ name }) => nameOf(name)),
    reservedNames,
  )
  return columns.map(({ name: alias, type, length }, index) => {
    const name = names[index]
    return {
      name,
      alias,
      type,
      nullable: true,
      editable: true,
      ...(length && { length: Math.max(length, 255) }),
      ...(type !== 'corvaneFieldTypeString' && { format: formatOf(type, alias, features) }),
    }
  })
}

function makeUnique(names: string[], reserved: string[]): string[] {
  const usedNames = new Set(reserved)
  return names.map((base) => {
    let name = base
    for (let number = 2; usedNames.has(name.toLowerCase()); number++) name = `${base}_${number}`
    usedNames.add(name.toLowerCase())
    return name
  })
}

/** In older databases, column names only had unaccented Latin letters, and the database cut them off. */
function formerNamesOf(fields: Field[]): Table['formerNames'] {
  const names = fields.map(({ alias }) => {
    const plain = alias.replaceAll('ß', 'ss').normalize('NFKD').replace(/\p{M}/gu, '').replace(/\W+/g, '_')
    return /^[a-z]/i.test(plain) ? plain : `F_${plain}`
  })
  return makeUnique(names, reservedNames.slice(0, 3)).map((former, index) => [
    former.slice(0, 63),
    fields[index].name,
  ])
}

/** Keeps letters of all scripts, but removes the accents of Latin ones. */
function nameOf(alias: string): string {
  const plain = alias
    .replaceAll('ß', 'ss')
    .normalize('NFKD')
    .replace(/(\p{Script=Latin})\p{M}+/gu, '$1')
    .normalize('NFC')
    .replace(/\p{M}/gu, '')
    .replace(/[^\p{L}\d_]+/gu, '_')
  const name = /^\p{L}/u.test(plain) ? plain : `F_${plain}`
  // Remove half a character at the end.
  return Buffer.from(name)
    .subarray(0, maxNameBytes)
    .toString()
    .replace(/\ufffd$/, '')
}

/** Shows values as in the file: numbers may be years or codes, and dates may have no time. */
function formatOf(type: Field['type'], column: string, features: FileLayer['features']): ValueFormat {
  if (type !== 'corvaneFieldTypeDate') return { digitSeparator: false }
  const has = (part: RegExp) => features.some(({ attributes }) => part.test(String(attributes[column])))
  if (!has(/T/)) return { dateFormat: 'shortDate' }
  return { dateFormat: has(/T..:..:(?!00)/) ? 'shortDateLongTime' : 'shortDateShortTime' }
}
