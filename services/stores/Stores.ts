import { join } from 'node:path'
import type Database from '../database/Database'
import type Counts from './Counts'
import { MemoryCounts, TableCounts } from './Counts'
import FolderStore from './FolderStore'
import MemoryStore from './MemoryStore'
import type Store from './Store'
import type { Archive, Limits, StoredFile } from './Store'
import TableStore, { createTableStatements } from './TableStore'

const archiveNames = ['attachments', 'portal', 'sessions', 'tiles'] as const
const temporaryNames = ['jobs', 'output', 'responses', 'results', 'uploads'] as const

type ArchiveName = (typeof archiveNames)[number]
type TemporaryName = (typeof temporaryNames)[number]

/** Stores everything that isn't a record of a layer. */
export default interface Stores {
  archive(name: ArchiveName): Archive
  /** For files that are only needed for a while. */
  temporaryStore<File extends StoredFile>(name: TemporaryName, limits: Limits): Store<File>
  counts: Counts
  /** Where processes report what they are doing. Undefined if there is only one process. */
  sharedStore?<File extends StoredFile>(name: TemporaryName, limits: Limits): TableStore<File>
}

/** For a single process, in its folder and in memory. */
export async function createLocalStores(folder: string): Promise<Stores> {
  const archive = (name: ArchiveName) => new FolderStore(join(folder, name), isTemporary(name))
  for (const name of archiveNames) await archive(name).resume()
  return {
    archive,
    temporaryStore: (_, limits) => new MemoryStore(limits),
    counts: new MemoryCounts(),
  }
}

/** For all processes that share a database. Each finds what the others have stored. */
export async function createSharedStores(database: Database): Promise<Stores> {
  await database.transaction([
    // Creating the same table twice at the same time would fail.
    { text: `SELECT pg_advisory_xact_lock(hashtext('stores'))` },
    ...archiveNames.flatMap((name) => createTableStatements(tableOf(name), isTemporary(name))),
    ...temporaryNames.flatMap((name) => createTableStatements(tableOf(name), true)),
    {
      text: `CREATE UNLOGGED TABLE IF NOT EXISTS shared_counts
        (name text PRIMARY KEY, count integer NOT NULL, until timestamptz NOT NULL)`,
    },
  ])
  const sharedStore = <File extends StoredFile>(name: TemporaryName, limits: Limits) =>
    // A disk has more room than memory, and more users share it.
    new TableStore<File>(database, tableOf(name), { ...limits, size: 8 * limits.size })
  return {
    archive: (name) => new TableStore(database, tableOf(name)),
    temporaryStore: sharedStore,
    counts: new TableCounts(database),
    sharedStore,
  }
}

/** Whether files may get lost in a crash, because they can be created again. */
function isTemporary(name: ArchiveName): boolean {
  return name === 'tiles'
}

function tableOf(name: ArchiveName | TemporaryName): string {
  return `shared_${name}`
}
