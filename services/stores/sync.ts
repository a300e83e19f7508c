import { open, readdir } from 'node:fs/promises'
import { join } from 'node:path'

/** Waits until a file's content, or the names in a folder, are on the disk, where a power failure can't delete them. */
export async function sync(path: string) {
  // Windows takes care of folders by itself, and doesn't allow opening them.
  const file = await open(path, process.platform === 'win32' ? 'r+' : 'r').catch((error) => {
    if (process.platform !== 'win32') throw error
  })
  try {
    await file?.sync()
  } finally {
    await file?.close()
  }
}

/** Like `sync`, but for a folder with everything in it. Files that are synced at the same time share disk accesses. */
export async function syncAll(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true })
  const [folders, files] = [true, false].map((isFolder) =>
    entries.filter((entry) => entry.isDirectory() === isFolder),
  )
  for (const { name } of folders) await syncAll(join(folder, name))
  await Promise.all(files.map(({ name }) => sync(join(folder, name))))
  await sync(folder)
}
