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
export async function ownStores(folder: string): Promise<Stores> {
  const archive = (name: ArchiveName) => new FolderStore(join(folder, name), isPassing(name))
  for (const name of archives) await archive(name).resume()
  return {
    archive,
    shelf: (_, limits) => new MemoryStore(limits),
    counts: new MemoryCounts(),
  }
}

/** For all that share a database: what one process keeps, each of them finds. */
export async function sharedStores(database: Database): Promise<Stores> {
  await database.transaction([
    // Two that make the same table at once would fail.
    { text: `SELECT pg_advisory_xact_lock(hashtext('stores'))` },
    ...archives.flatMap((name) => creationOf(tableOf(name), isPassing(name))),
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

/** What can be made anew may get lost. */
function isPassing(name: ArchiveName): boolean {
  return name === 'tiles'
}

function tableOf(name: ArchiveName | ShelfName): string {
  return `shared_${name}`
}
