import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { placeColumns } from '../../rules/places/table'
import type { FileLayer } from '../formats/FileLayer'
import findDates from '../formats/findDates'
import readLayers from '../formats/readLayers'
import { globalId, objectId } from './fields'
import type Table from './Table'
import type { Field, Shape } from './Table'
import TableUnfit from './TableUnfit'

const project = fileURLToPath(new URL('../../', import.meta.url))

/** A table of what a GeoJSON file holds, or a CSV whose columns tell latitudes and longitudes. */
export default function fromFile(name: string, path: string): Table {
  const file = resolve(project, path)
  const refuse = (reason: string) => new TableUnfit(name, `${file}: ${reason}`)
  let data: Buffer
  let layers: FileLayer[]
  try {
    data = readFileSync(file)
    layers = readLayers(basename(path), data)
    layers.forEach(findDates)
  } catch (error) {
    throw refuse((error as Error).message)
  }
  const [{ kind, reference, fields: columns, features }] = layers
  if (layers.length > 1) throw refuse('It has shapes of several kinds; each kind needs a file of its own.')
  const { latitude, longitude } = placeColumns(columns.map(({ name }) => name))
  // A file of another kind tells its reference, a table's numbers only show that they are none.
  if (reference || (!kind && latitude && longitude))
    throw refuse('Its places have to be in degrees (WGS 84).')
  const fields = fieldsOf(columns)
  return {
    name,
    geometryType: kind as Table['geometryType'],
    fields: [objectId, globalId, ...fields],
    madeOf: createHash('sha1').update(data).digest('hex'),
    *records() {
      for (const { geometry, attributes } of features)
        yield {
          geometry: (geometry as Shape | null) ?? undefined,
          attributes: Object.fromEntries(
            fields.map(({ name, alias, type }) => {
              const value = attributes[alias]
              return [name, type === 'corvaneFieldTypeDate' && value ? momentOf(String(value)) : value]
            }),
          ),
        }
    },
  }
}

/** A day is stored as the hour at which it is that day from Hawaii to New Zealand, and a time is this machine's own. */
function momentOf(date: string): number {
  return Date.parse(date.includes('T') ? date : `${date}T10:00Z`)
}

/** Under names that conditions can have; people see the file's own. */
function fieldsOf(columns: FileLayer['fields']): Field[] {
  const taken = new Set(['objectid', 'globalid', 'shape'])
  return columns.map(({ name: alias, type, length }) => {
    const plain = alias.replaceAll('ß', 'ss').normalize('NFKD').replace(/\p{M}/gu, '').replace(/\W+/g, '_')
    const base = /^[a-z]/i.test(plain) ? plain : `F_${plain}`
    let name = base
    for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${base}_${number}`
    taken.add(name.toLowerCase())
    return {
      name,
      alias,
      type,
      nullable: true,
      editable: true,
      ...(length && { length: Math.max(length, 255) }),
    }
  })
}
