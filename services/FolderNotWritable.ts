import { statfs } from 'node:fs/promises'

/** The bytes that a database needs to start: two files of its log. */
const minFreeSpace = 32 * 1024 * 1024

export const notWritableMessage = 'The data folder is full or can’t be written to.'

/** The data folder is full, or nothing may be written there. */
export default class FolderNotWritable extends Error {
  override name = 'FolderNotWritable'

  constructor(folder: string) {
    super(`The data folder ${folder} is full or can't be written to.`)
  }
}

export function isNotWritable(error: unknown): boolean {
  const { code = '', syscall } = error as NodeJS.ErrnoException
  // On a full disk, Node reports ENOENT if it can't create a folder and its parents.
  return (code === 'ENOENT' && syscall === 'mkdir') || ['ENOSPC', 'EDQUOT', 'EROFS', 'EACCES'].includes(code)
}

/** Whether a database may have failed because the disk is full. Its own error often doesn't say so. */
export async function isDiskFull(folder: string): Promise<boolean> {
  const { bavail, bsize } = await statfs(folder)
  return bavail * bsize < minFreeSpace
}
