import { statfs } from 'node:fs/promises'

/** Bytes that a database needs at the least to begin: two files of its log. */
const leastRoom = 32 * 1024 * 1024

export const notWritable = 'The data folder is full or can’t be written to.'

/** The data folder is full, or nothing may be written there. */
export default class FolderNotWritable extends Error {
  override name = 'FolderNotWritable'

  constructor(folder: string) {
    super(`The data folder ${folder} is full or can't be written to.`)
  }
}

export function isNotWritable(error: unknown): boolean {
  const { code = '', syscall } = error as NodeJS.ErrnoException
  // On a full disk, Node says of a folder that it should make with all above it that there is none.
  return (code === 'ENOENT' && syscall === 'mkdir') || ['ENOSPC', 'EDQUOT', 'EROFS', 'EACCES'].includes(code)
}

/** Whether a database may have failed for want of room: it often only says that it gave up. */
export async function hasNoRoom(folder: string): Promise<boolean> {
  const { bavail, bsize } = await statfs(folder)
  return bavail * bsize < leastRoom
}
