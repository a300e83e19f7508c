import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { LayerEntry } from '../catalog/types'
import { markEdited } from '../features/writeRecord'
import EmbeddedDatabase from './EmbeddedDatabase'
import { globalId, objectId, text } from './fields'
import fromFile from './fromFile'
import openDatabase, { FolderOfOtherVersion, FolderUnfit } from './openDatabase'
import prepare from './prepare'
import preparePlain from './preparePlain'
import type Table from './Table'
import TableUnfit from './TableUnfit'

const tables = (fields: Table['fields'], NAME: string): Table[] =>
  ['lamps', 'trees'].map((name) => ({
    name,
    fields: [objectId, text('NAME', 'Name'), ...fields],
    records: () => [{ attributes: { NAME } }],
  }))

test('a newer version renews its own tables, and adds to edited ones what they lack', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  cpSync(await preparePlain(), folder, { recursive: true })
  const database = new EmbeddedDatabase(folder)
  try {
    await prepare(database, tables([], 'old'), () => {})
    await database.transaction([
      { text: `INSERT INTO lamps ("NAME") VALUES ('own')` },
      markEdited({ table: 'lamps' } as LayerEntry),
    ])
    const said: string[] = []
    await prepare(database, tables([globalId], 'new'), (text) => said.push(text))
    expect(said.filter((text) => text.includes('edited')).join()).toMatch(/"lamps"(?!.*"trees")/)
    await database.query(`INSERT INTO lamps ("NAME") VALUES ('later')`)

    const read = (name: string) =>
      database.query(`SELECT "NAME" AS name FROM ${name} WHERE "GLOBALID" IS NOT NULL`)
    expect(await read('lamps')).toEqual([{ name: 'old' }, { name: 'own' }, { name: 'later' }])
    expect(await read('trees')).toEqual([{ name: 'new' }])

    const twins = [...tables([], 'new'), ...tables([], 'other')]
    await expect(prepare(database, twins, () => {})).rejects.toThrow(/"lamps" .* name of its own/)
  } finally {
    await database.close()
    rmSync(folder, { recursive: true, force: true })
  }
})

test('a table begins with what a file holds, and says what is wrong with it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'file-'))
  const file = join(folder, 'benches.geojson')
  const tableOf = (...features: [coordinates: number[], properties: object][]) => {
    const list = features.map(([coordinates, properties]) => ({
      type: 'Feature',
      geometry: { type: 'Point', coordinates },
      properties,
    }))
    writeFileSync(file, JSON.stringify({ type: 'FeatureCollection', features: list }))
    return fromFile('benches', file)
  }
  try {
    const place = [13.4, 52.5]
    const table = tableOf([place, { Größe: 3, 'Größe?': 'm', shape: 'round', '2nd': null }])
    expect(table.geometryType).toBe('corvaneGeometryPoint')
    const names = table.fields.slice(2).map(({ name, alias }) => [name, alias])
    expect(names).toEqual([
      ['Grosse', 'Größe'],
      ['Grosse_', 'Größe?'],
      ['shape_2', 'shape'],
      ['F_2nd', '2nd'],
    ])
    const [record] = table.records()
    expect(record.geometry).toEqual({ type: 'Point', coordinates: place })
    expect(record.attributes).toEqual({ Grosse: 3, Grosse_: 'm', shape_2: 'round', F_2nd: null })
    expect(tableOf([place, {}]).madeOf).not.toBe(table.madeOf)
    expect(() => tableOf([place, {}], [[4_467_552, 5_333_012], {}])).toThrow(
      /benches.geojson: Feature 2 .* degrees/,
    )
    expect(() => fromFile('benches', 'none.csv')).toThrow(TableUnfit)
    writeFileSync(file, 'name;latitude;longitude\nA;5333012,5;4467552,1\n')
    expect(() => fromFile('benches', file)).toThrow(/degrees/)
    writeFileSync(file, 'name;seats\nA;3\n')
    expect(fromFile('benches', file).geometryType).toBeUndefined()
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
})

test('data of another PostgreSQL are refused with a way to go on, and stay as they are', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  cpSync(await preparePlain(), folder, { recursive: true })
  const [version, control] = ['PG_VERSION', 'global/pg_control'].map((name) => join(folder, name))
  const before = readFileSync(control)
  writeFileSync(version, '16\n')
  try {
    await expect(openDatabase(folder, [])).rejects.toThrow(FolderOfOtherVersion)
    expect(readFileSync(version, 'utf8')).toBe('16\n')
    expect(readFileSync(control)).toEqual(before)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
})

test('a damaged database says where it is, what is wrong with it, and what a backup is good for', async () => {
  const data = mkdtempSync(join(tmpdir(), 'data-'))
  const folder = join(data, 'database')
  cpSync(await preparePlain(), folder, { recursive: true })
  writeFileSync(join(folder, 'global/pg_control'), '')
  try {
    const failure = await openDatabase(folder, []).catch((error) => error)
    expect(failure).toBeInstanceOf(FolderUnfit)
    expect(failure.message).toContain(`${data} can't be opened: could not read file "global/pg_control"`)
    expect(failure.message).toContain('backup')
  } finally {
    rmSync(data, { recursive: true, force: true })
  }
})
