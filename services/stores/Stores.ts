import { join } from 'node:path'
import type Database from '../database/Database'
import type Counts from './Counts'
import { MemoryCounts, TableCounts } from './Counts'
import FolderStore from './FolderStore'
import MemoryStore from './MemoryStore'
import type Store from './Store'
import type { Archive, Limits, StoredFile } from './Store'
import TableStore, { creationOf } from './TableStore'

const archives = ['attachments', 'portal', 'sessions', 'tiles'] as const
const shelves = ['jobs', 'output', 'results', 'uploads'] as const

type ArchiveName = (typeof archives)[number]
type ShelfName = (typeof shelves)[number]

/** Where everything is kept that isn't a record of a layer. */
export default interface Stores {
  archive(name: ArchiveName): Archive
  /** For what is needed for a while only. */
  shelf<File extends StoredFile>(name: ShelfName, limits: Limits): Store<File>
  counts: Counts
  /** A shelf by which processes tell each other what they do; missing where there is one process only. */
  board?<File extends StoredFile>(name: ShelfName, limits: Limits): TableStore<File>
}

/** For one process: in its folder and its memory. */
export function ownStores(folder: string): Stores {
  return {
    archive: (name) => new FolderStore(join(folder, name)),
    shelf: (_, limits) => new MemoryStore(limits),
    counts: new MemoryCounts(),
  }
}

/** For all that share a database: what one process keeps, each of them finds. */
export async function sharedStores(database: Database): Promise<Stores> {
  await database.transaction([
    // Two that make the same table at once would fail.
    { text: `SELECT pg_advisory_xact_lock(hashtext('stores'))` },
    ...archives.flatMap((name) => creationOf(tableOf(name), name === 'tiles')),
    ...shelves.flatMap((name) => creationOf(tableOf(name), true)),
    {
      text: `CREATE UNLOGGED TABLE IF NOT EXISTS shared_counts
        (name text PRIMARY KEY, count integer NOT NULL, until timestamptz NOT NULL)`,
    },
  ])
  const board = <File extends StoredFile>(name: ShelfName, limits: Limits) =>
    // A disk has more room than memory, and more people use it.
    new TableStore<File>(database, tableOf(name), { ...limits, size: 8 * limits.size })
  return {
    archive: (name) => new TableStore(database, tableOf(name)),
    shelf: board,
    counts: new TableCounts(database),
    board,
  }
}

function tableOf(name: ArchiveName | ShelfName): string {
  return `shared_${name}`
}
