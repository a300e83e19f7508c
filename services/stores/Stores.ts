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

/** Stores everything that isn't a record of a layer. */
export default interface Stores {
  archive(name: ArchiveName): Archive
  /** For files that are only needed for a while. */
  shelf<File extends StoredFile>(name: ShelfName, limits: Limits): Store<File>
  counts: Counts
  /** A shelf where processes report what they are doing. Undefined if there is only one process. */
  board?<File extends StoredFile>(name: ShelfName, limits: Limits): TableStore<File>
}

/** For a single process, in its folder and in memory. */
export async function ownStores(folder: string): Promise<Stores> {
  const archive = (name: ArchiveName) => new FolderStore(join(folder, name), isPassing(name))
  for (const name of archives) await archive(name).resume()
  return {
    archive,
    shelf: (_, limits) => new MemoryStore(limits),
    counts: new MemoryCounts(),
  }
}

/** For all processes that share a database. Each finds what the others have stored. */
export async function sharedStores(database: Database): Promise<Stores> {
  await database.transaction([
    // Creating the same table twice at the same time would fail.
    { text: `SELECT pg_advisory_xact_lock(hashtext('stores'))` },
    ...archives.flatMap((name) => creationOf(tableOf(name), isPassing(name))),
    ...shelves.flatMap((name) => creationOf(tableOf(name), true)),
    {
      text: `CREATE UNLOGGED TABLE IF NOT EXISTS shared_counts
        (name text PRIMARY KEY, count integer NOT NULL, until timestamptz NOT NULL)`,
    },
  ])
  const board = <File extends StoredFile>(name: ShelfName, limits: Limits) =>
    // A disk has more room than memory, and more users share it.
    new TableStore<File>(database, tableOf(name), { ...limits, size: 8 * limits.size })
  return {
    archive: (name) => new TableStore(database, tableOf(name)),
    shelf: board,
    counts: new TableCounts(database),
    board,
  }
}

/** Whether files may get lost in a crash, because they can be created again. */
function isPassing(name: ArchiveName): boolean {
  return name === 'tiles'
}

function tableOf(name: ArchiveName | ShelfName): string {
  return `shared_${name}`
}
