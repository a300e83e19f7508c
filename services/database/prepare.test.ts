import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import fieldText from '../../rules/fields/fieldText'
import source from '../catalog/source'
import type { LayerEntry } from '../catalog/types'
import { insertStatement, markEdited, updateStatement } from '../features/writeRecord'
import EmbeddedDatabase from './EmbeddedDatabase'
import { globalId, objectId, text } from './fields'
import fromFile from './fromFile'
import openDatabase, { FolderFromOtherVersion, FolderNotUsable } from './openDatabase'
import prepare from './prepare'
import prepareEmptyDatabase from './prepareEmptyDatabase'
import type Table from './Table'
import TableNotUsable from './TableNotUsable'

const tables = (fields: Table['fields'], NAME: string): Table[] =>
  ['lamps', 'trees'].map((name) => ({
    name,
    fields: [objectId, text('NAME', 'Name'), ...fields],
    records: () => [{ attributes: { NAME } }],
  }))

test('a newer version creates unedited tables again, and adds missing columns to edited ones', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  cpSync(await prepareEmptyDatabase(), folder, { recursive: true })
  const database = new EmbeddedDatabase(folder)
  try {
    await prepare(database, tables([], 'old'), () => {})
    await database.transaction([
      { text: `INSERT INTO lamps ("NAME") VALUES ('own')` },
      markEdited({ table: 'lamps' } as LayerEntry),
    ])
    const messages: string[] = []
    await prepare(database, tables([globalId], 'new'), (text) => messages.push(text))
    expect(messages.filter((text) => text.includes('edited')).join()).toMatch(/"lamps"(?!.*"trees")/)
    await database.query(`INSERT INTO lamps ("NAME") VALUES ('later')`)

    const read = (name: string) =>
      database.query(`SELECT "NAME" AS name FROM ${name} WHERE "GLOBALID" IS NOT NULL`)
    expect(await read('lamps')).toEqual([{ name: 'old' }, { name: 'own' }, { name: 'later' }])
    expect(await read('trees')).toEqual([{ name: 'new' }])

    const duplicates = [...tables([], 'new'), ...tables([], 'other')]
    await expect(prepare(database, duplicates, () => {})).rejects.toThrow(/"lamps" .* use this name/)
  } finally {
    await database.close()
    rmSync(folder, { recursive: true, force: true })
  }
})

test("a table is created even if the parts of an area lack each other's vertices", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  cpSync(await prepareEmptyDatabase(), folder, { recursive: true })
  const database = new EmbeddedDatabase(folder)
  const shapes: number[][][][][] = JSON.parse(
    `[[[[[0,0],[0.000022,0.000007],[0.000023,0.000007],[0.000056,0.000018],[0.000066,0.000021],[0,0.000119],[0,0]]],
        [[[0,0],[0.000066,0.000021],[0.000119,0],[0,0]]]],
      [[[[-96.668351,40.794151],[-96.668531,40.794163],[-96.668561,40.794387],[-96.668631,40.794454],[-96.668351,40.794151]]],
        [[[-96.668531,40.794163],[-96.668597,40.794366],[-96.668561,40.794387],[-96.668531,40.794163]]]]]`,
  )
  const areas: Table = {
    name: 'areas',
    geometryType: 'corvaneGeometryPolygon',
    fields: [objectId],
    records: () =>
      shapes.map((coordinates) => ({ attributes: {}, geometry: { type: 'MultiPolygon', coordinates } })),
  }
  try {
    await prepare(database, [areas], () => {})
    const rows = await database.query('SELECT ST_Area(shape) AS area FROM areas ORDER BY "OBJECTID"')
    expect(rows.map(({ area }) => Math.round(Number(area)))).toEqual([64, 388])
  } finally {
    await database.close()
    rmSync(folder, { recursive: true, force: true })
  }
})

test('a table can start with the records of a file, and errors in the file are reported', () => {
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
    const point = [13.4, 52.5]
    const table = tableOf([point, { Größe: 3, 'Größe?': 'm', shape: 'round', '2nd': null }])
    expect(table.geometryType).toBe('corvaneGeometryPoint')
    const names = table.fields.slice(2).map(({ name, alias }) => [name, alias])
    expect(names).toEqual([
      ['Grosse', 'Größe'],
      ['Grosse_', 'Größe?'],
      ['shape_2', 'shape'],
      ['F_2nd', '2nd'],
    ])
    const [record] = table.records()
    expect(record.geometry).toEqual({ type: 'Point', coordinates: point })
    expect(record.attributes).toEqual({ Grosse: 3, Grosse_: 'm', shape_2: 'round', F_2nd: null })
    expect(tableOf([point, {}]).madeOf).not.toBe(table.madeOf)
    expect(() => tableOf([point, {}], [[4_467_552, 5_333_012], {}])).toThrow(
      /benches.geojson: .* feature 2 .* degrees/,
    )
    expect(() => fromFile('benches', 'none.csv')).toThrow(TableNotUsable)
    writeFileSync(file, 'name;latitude;longitude\nA;;\nB;4945.20;11.07\n')
    expect(() => fromFile('benches', file)).toThrow(/record 2 .* degrees .*"4945.20"/)
    writeFileSync(file, 'name;seats\nA;3\n')
    expect(fromFile('benches', file).geometryType).toBeUndefined()
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
})

test('headings of any length and script get unique names, and values look as in the file', () => {
  const folder = mkdtempSync(join(tmpdir(), 'file-'))
  const file = join(folder, 'answers.csv')
  const question = 'Wie zufrieden sind Sie mit der Sauberkeit der öffentlichen Plätze in Ihrem Stadtteil'
  const columns = [
    `${question}?`,
    `${question}, und warum?`,
    'xmin',
    'Улица',
    '場所が',
    'built',
    'share',
    'day',
    'time',
    'mixed',
  ]
  const cells = [5, 'clean', 1, 'Мира', '東', 1961, 0.92, '31.07.2018', '2018-07-31 14:30', '2018-07-31']
  const others = [4, '', 2, '', '', 90409, 0.5, '01.08.2018', '2018-08-01 00:00', '2018-08-01 10:00']
  writeFileSync(file, [columns, cells, others].map((row) => row.join(';')).join('\n'))
  try {
    const { fields, records } = fromFile('answers', file)
    const fileFields = fields.slice(2)
    const names = fileFields.map(({ name }) => name)
    expect(fileFields.map(({ alias }) => alias)).toEqual(columns)
    expect(names.slice(2, 5)).toEqual(['xmin_2', 'Улица', '場所が'])
    expect(new Set(names).size).toBe(columns.length)
    expect(names.filter((name) => Buffer.byteLength(name) > 63)).toEqual([])
    const [{ attributes }] = records()
    const localeOptions = { language: 'en', timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone }
    const texts = names.map((name) => fieldText(attributes, name, { fields: fileFields }, localeOptions))
    expect(texts.slice(5, 8)).toEqual(['1961', '0.92', '7/31/2018'])
    expect(texts[8]).toMatch(/ 2:30 PM$/)
    expect(texts[9]).toBe('2018-07-31')
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
})

test("a file that would hide edited data is refused, with the column's name and what to do", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  cpSync(await prepareEmptyDatabase(), folder, { recursive: true })
  const file = join(folder, 'benches.csv')
  const database = new EmbeddedDatabase(folder)
  const prepareFile = (text: string) => {
    writeFileSync(file, text)
    return prepare(database, [fromFile('benches', file)], () => {})
  }
  try {
    await prepareFile('name;seats;note;wood\nA;3;;\n')
    await prepareFile('name;places;note;wood\nA;3;;\n')
    await prepareFile('name;seats;note;wood\nA;3;;\n')
    await database.transaction([
      { text: `UPDATE benches SET note = 'wet'` },
      markEdited({ table: 'benches' } as LayerEntry),
    ])
    await expect(prepareFile('name;seats;remark;wood\nA;3;;\n')).rejects.toThrow(
      /"note" is missing.* previous file.* another name/,
    )
    await expect(prepareFile('name;seats;note;wood\nA;n/a;;\n')).rejects.toThrow(/"seats" contains text/)
    // The column "wood" contains no data yet, so its type can change.
    await prepareFile('name;seats;note;wood\nB;4;;5\n')
    await database.query('UPDATE benches SET wood = 7')
    expect(await database.query('SELECT name, seats, note, wood FROM benches')).toEqual([
      { name: 'A', seats: 3, note: 'wet', wood: 7 },
    ])

    // Like a database from before the columns were stored.
    await database.transaction([
      { text: 'DROP TABLE benches' },
      { text: 'CREATE TABLE benches ("OBJECTID" serial, "F__" text, "Dzia_ka" text, seen timestamp(3))' },
      { text: `INSERT INTO benches VALUES (1, 'Мира', 'wet', '2018-07-31 14:30')` },
      { text: 'UPDATE prepared SET fields = NULL' },
    ])
    const csv = 'Улица;Działka;seen\nМира;;2018-07-31 14:30'
    await prepareFile(csv)
    await prepareFile(`${csv}:10`)
    await expect(prepareFile(csv.slice(0, -6))).rejects.toThrow(/"seen" contains dates/)
    expect(await database.query('SELECT "Улица", "Działka" FROM benches')).toEqual([
      { Улица: 'Мира', Działka: 'wet' },
    ])

    // Like a database that has stored the headings of Western files incorrectly.
    await database.query('DROP TABLE benches')
    await database.query('DELETE FROM prepared')
    await prepareFile('Wert in \x80;\x8akola;Skola\n5;A;B')
    await database.transaction([
      { text: 'UPDATE benches SET "Wert_in_" = 6' },
      markEdited({ table: 'benches' } as LayerEntry),
    ])
    await expect(prepareFile('Wert in €;Škola;Skola\nn/a;A;B')).rejects.toThrow(/"Wert in €" contains text/)
    for (const _ of [1, 2]) await prepareFile('Wert in €;Škola;Skola\n5;A;B')
    expect(await database.query('SELECT "Wert_in_", "Skola", "Skola_2" FROM benches')).toEqual([
      { Wert_in_: 6, Skola: 'A', Skola_2: 'B' },
    ])

    // Like a database with GeoJSON that was garbled because a column name had been cut in the middle of a character.
    await database.transaction([{ text: 'DROP TABLE benches' }, { text: 'DELETE FROM prepared' }])
    const geoJson = (name: string) => JSON.stringify({ type: 'Feature', properties: { [name]: 5 } })
    await prepareFile(geoJson('GebÃ¤udehÃ'))
    await database.transaction([markEdited({ table: 'benches' } as LayerEntry)])
    await prepareFile(geoJson('Gebäudeh'))
    expect(await database.query('SELECT "Gebaudeh" FROM benches')).toEqual([{ Gebaudeh: 5 }])

    // Coordinate columns follow points that are moved.
    await database.transaction([{ text: 'DROP TABLE benches' }, { text: 'DELETE FROM prepared' }])
    await prepareFile('name;lat;lon\nA;52,5;13,40000012\nB;52,5;13,4')
    const layer = source(fromFile('benches', file)) as LayerEntry
    const shape = '{"type":"Point","coordinates":[0,0]}'
    const moved = { OBJECTID: 2, shape }
    await database.transaction([
      updateStatement(layer, [{ OBJECTID: 1, name: 'C' }, moved]),
      insertStatement(layer, [{ shape }]),
    ])
    const places = await database.query(`SELECT lat || ' ' || lon AS place FROM benches`)
    expect(places.map(({ place }) => place)).toEqual(['52.5 13.40000012', '0 0', '0 0'])
    const hasCoordinateFields = (type: string, coordinates: unknown) => {
      const feature = {
        type: 'Feature',
        geometry: { type, coordinates },
        properties: { lat: 52.5, lon: 13.4 },
      }
      writeFileSync(file, JSON.stringify(feature))
      return fromFile('benches', file).fields.some(({ axis }) => axis)
    }
    expect(hasCoordinateFields('Point', [13.400004, 52.499996, 34])).toBe(true)
    expect(hasCoordinateFields('Point', [13.41, 52.5])).toBe(false)
    expect(hasCoordinateFields('MultiPoint', [[13.4, 52.5]])).toBe(false)
  } finally {
    await database.close()
    rmSync(folder, { recursive: true, force: true })
  }
})

test('data from another version of PostgreSQL is refused, and stays as it is', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  cpSync(await prepareEmptyDatabase(), folder, { recursive: true })
  const [version, control] = ['PG_VERSION', 'global/pg_control'].map((name) => join(folder, name))
  const before = readFileSync(control)
  writeFileSync(version, '16\n')
  try {
    await expect(openDatabase(folder, [])).rejects.toThrow(FolderFromOtherVersion)
    expect(readFileSync(version, 'utf8')).toBe('16\n')
    expect(readFileSync(control)).toEqual(before)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
})

test('the error for a damaged database says where it is, what is wrong, and how to restore a backup', async () => {
  const data = mkdtempSync(join(tmpdir(), 'data-'))
  const folder = join(data, 'database')
  cpSync(await prepareEmptyDatabase(), folder, { recursive: true })
  writeFileSync(join(folder, 'global/pg_control'), '')
  try {
    const failure = await openDatabase(folder, []).catch((error) => error)
    expect(failure).toBeInstanceOf(FolderNotUsable)
    expect(failure.message).toContain(`${data} can't be opened: could not read file "global/pg_control"`)
    expect(failure.message).toContain('backup')
  } finally {
    rmSync(data, { recursive: true, force: true })
  }
})
