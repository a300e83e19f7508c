import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { LayerEntry } from '../catalog/types'
import { markEdited } from '../features/writeRecord'
import EmbeddedDatabase from './EmbeddedDatabase'
import { globalId, objectId, text } from './fields'
import openDatabase, { FolderOfOtherVersion } from './openDatabase'
import prepare from './prepare'
import preparePlain from './preparePlain'
import type Table from './Table'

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
    await prepare(database, tables([globalId], 'new'), () => {})
    await database.query(`INSERT INTO lamps ("NAME") VALUES ('later')`)

    const read = (name: string) =>
      database.query(`SELECT "NAME" AS name FROM ${name} WHERE "GLOBALID" IS NOT NULL`)
    expect(await read('lamps')).toEqual([{ name: 'old' }, { name: 'own' }, { name: 'later' }])
    expect(await read('trees')).toEqual([{ name: 'new' }])
  } finally {
    await database.close()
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
