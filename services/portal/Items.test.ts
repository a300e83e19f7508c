import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { MemoryCounts } from '../stores/Counts'
import FolderStore from '../stores/FolderStore'
import Items, { type Delivered, type Item, toStored } from './Items'

const folder = mkdtempSync(join(tmpdir(), 'items-'))
afterAll(() => rmSync(folder, { recursive: true }))

const delivered = (): Delivered[] =>
  ['streets', 'parks'].map((id) => ({ item: { id, title: id } as Item, data: { version: 1 } }))

const open = () => new Items(new FolderStore(folder), new MemoryCounts(), delivered())

test('changes outlast a restart, and a damaged item leaves the others alone', async () => {
  const before = open()
  await before.refresh()
  await before.put({ ...before.find('streets')!, title: 'Our Streets' }, Buffer.from('{"version":2}'))
  await before.put({ id: 'new', title: 'New' } as Item)
  await before.put({ id: 'damaged', title: 'Damaged' } as Item)
  await before.remove(before.find('parks')!)
  writeFileSync(join(folder, 'damaged/item.json'), '{"item":')

  const after = open()
  await after.refresh()
  expect(after.all.map(({ title }) => title).sort()).toEqual(['New', 'Our Streets'])
  expect(String(await after.data('streets'))).toBe('{"version":2}')
  // What belongs to a damaged one mustn't be cleared away.
  expect(['new', 'damaged', 'parks', 'unknown'].map((id) => after.isGone(id))).toEqual([
    ...[false, false, true, true],
  ])
})

test('only addresses of this very server are stored without it', () => {
  const text = 'http://localhost:80/a http://localhost:8080/b http://localhost:80'
  expect(toStored(text, 'http://localhost:80')).toBe(
    'http://services.invalid/a http://localhost:8080/b http://services.invalid',
  )
})
