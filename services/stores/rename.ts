import { rename as renameOnce } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'

/** On Windows, renaming fails while someone reads the old file, or a virus scanner the new one. Neither takes long. */
export default async function rename(from: string, to: string, tries = 500): Promise<void> {
  try {
    await renameOnce(from, to)
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    if (process.platform !== 'win32' || !tries || !/^(EACCES|EBUSY|EPERM)$/.test(code)) throw error
    await wait(10)
    await rename(from, to, tries - 1)
  }
}
