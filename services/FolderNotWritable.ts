/** The data folder is full, or nothing may be written there. */
export default class FolderNotWritable extends Error {
  override name = 'FolderNotWritable'

  constructor(folder: string) {
    super(`The data folder ${folder} is full or may not be written to.`)
  }
}

export function isNotWritable(error: unknown): boolean {
  const { code = '', syscall } = error as NodeJS.ErrnoException
  // On a full disk, Node says of a folder that it should make with all above it that there is none.
  return (code === 'ENOENT' && syscall === 'mkdir') || ['ENOSPC', 'EDQUOT', 'EROFS', 'EACCES'].includes(code)
}
