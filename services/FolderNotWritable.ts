/** The data folder is full, or nothing may be written there. */
export default class FolderNotWritable extends Error {
  override name = 'FolderNotWritable'

  constructor(folder: string) {
    super(`The data folder ${folder} is full or may not be written to.`)
  }
}

export function isNotWritable(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT', 'EROFS', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')
}
