import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'

/** The data folder belongs to services that run already. */
export class FolderInUse extends Error {
  override name = 'FolderInUse'

  constructor(public folder: string) {
    super(`The services already run with the data in ${folder}. End them first.`)
  }
}

/**
 * Two databases on the same files would destroy them. A socket named after the folder guards it, since the
 * system closes it however its program ends. Answers what lets go of the folder.
 */
export default async function lockFolder(folder: string): Promise<() => void> {
  const name = `services-${createHash('sha1').update(resolve(folder)).digest('hex').slice(0, 16)}`
  const isWindows = process.platform === 'win32'
  const path = isWindows ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`)
  const guard = createServer((socket) => socket.destroy())
  const listen = () =>
    new Promise<boolean>((done) => {
      guard.once('error', () => done(false))
      // Not through the program that may have started this one, which would go on holding the folder.
      guard.listen({ path, exclusive: true }, () => done(true))
    })
  if (!(await listen())) {
    if (isWindows || (await answers(path))) throw new FolderInUse(folder)
    // Left behind by a program that was ended by force.
    rmSync(path, { force: true })
    if (!(await listen())) throw new FolderInUse(folder)
  }
  guard.unref()
  return () => guard.close()
}

function answers(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => {
      socket.destroy()
      resolve(true)
    }).once('error', () => resolve(false))
  })
}
