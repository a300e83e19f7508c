import { open, readdir } from 'node:fs/promises'
import { join } from 'node:path'

/** Waits until the disk has a file's content, or the names in a folder: what isn't there yet a power cut takes away. */
export async function sync(path: string) {
  // Windows keeps folders by itself, and lets nobody open them.
  const file = await open(path, process.platform === 'win32' ? 'r+' : 'r').catch((error) => {
    if (process.platform !== 'win32') throw error
  })
  try {
    await file?.sync()
  } finally {
    await file?.close()
  }
}

/** The same for a folder with all that is in it. One disk access serves many files that ask at the same time. */
export async function syncAll(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true })
  const [folders, files] = [true, false].map((kind) =>
    entries.filter((entry) => entry.isDirectory() === kind),
  )
  for (const { name } of folders) await syncAll(join(folder, name))
  await Promise.all(files.map(({ name }) => sync(join(folder, name))))
  await sync(folder)
}
