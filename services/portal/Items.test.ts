import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { MemoryCounts } from '../stores/Counts'
import FolderStore from '../stores/FolderStore'
import Items, { type BuiltInItem, type Item, toStored } from './Items'

const folder = mkdtempSync(join(tmpdir(), 'items-'))
afterAll(() => {
  for (const path of [folder, `${folder}.new`]) rmSync(path, { recursive: true })
})

const createBuiltInItems = (): BuiltInItem[] =>
  ['streets', 'parks'].map((id) => ({ item: { id, title: id } as Item, data: { version: 1 } }))

const open = (owner?: string) =>
  new Items(new FolderStore(folder), new MemoryCounts(), createBuiltInItems(), owner)

test("changed items survive a restart, and a damaged item doesn't affect the others", async () => {
  const before = open()
  await before.refresh()
  await before.put({ ...before.find('streets')!, title: 'Our Streets' }, Buffer.from('{"version":2}'))
  await before.put({ id: 'new', title: 'New', owner: 'publisher' } as Item)
  await before.put({ id: 'damaged', title: 'Damaged' } as Item)
  await before.remove('parks')
  writeFileSync(join(folder, 'damaged/item.json'), '{"item":')

  const after = open('anna')
  await after.refresh()
  expect(after.find('new')?.owner).toBe('anna')
  expect(after.all.map(({ title }) => title).sort()).toEqual(['New', 'Our Streets'])
  expect(String(await after.readData('streets'))).toBe('{"version":2}')
  // A damaged item isn't gone: what belongs to it mustn't be deleted.
  expect(['new', 'damaged', 'parks', 'unknown'].map((id) => after.isGone(id))).toEqual([
    ...[false, false, true, true],
  ])
})

test('an interrupted change to an item is stored completely or not at all', async () => {
  const store = new FolderStore(folder)
  const before = new Items(store, new MemoryCounts(), createBuiltInItems())
  await before.put({ id: 'map', title: 'Old' } as Item, Buffer.from('old'))
  const write = (path: string, text: string) => {
    mkdirSync(join(folder, path, '..'), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  const stagingFolder = `../${basename(folder)}.new`
  // All files were written, but not yet moved to the folder.
  write(`${stagingFolder}/one.complete/map%2Fitem.json`, '{"item":{"id":"map","title":"New"}}')
  write(`${stagingFolder}/one.complete/map%2Fdata`, 'new')
  write(`${stagingFolder}/two/late%2Fitem.json`, '{"item":{"id":"late"}}')
  // Earlier versions could leave an item without its record.
  write('half/data', '{}')
  await store.resume()

  const consoleError = vi.spyOn(console, 'error')
  const after = open()
  await after.refresh()
  expect(String(await after.readData('map'))).toBe('new')
  expect([after.find('map')?.title, after.find('late'), after.find('half')]).toEqual([
    'New',
    undefined,
    undefined,
  ])
  expect(consoleError.mock.calls.filter(([text]) => !text.includes('damaged'))).toEqual([])
  expect(readdirSync(join(folder, stagingFolder))).toEqual([])
})

test('only URLs of this exact server are stored without its origin', () => {
  const text = 'http://localhost:80/a http://localhost:8080/b http://localhost:80'
  expect(toStored(text, 'http://localhost:80')).toBe(
    'http://services.invalid/a http://localhost:8080/b http://services.invalid',
  )
})
