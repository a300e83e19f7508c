import { createHash, randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isNotWritable } from './FolderNotWritable'

/** The data folder belongs to services that run already. */
export class FolderInUse extends Error {
  override name = 'FolderInUse'

  constructor(public folder: string) {
    super(`The services are already running with the data in ${folder}. Stop them first.`)
  }
}

/**
 * Two databases on the same files would destroy them. Sockets in the folder guard it: the system answers there for a
 * program as long as it lives, even if it stands still or runs in another container, and never after its end. Answers
 * what lets go of the folder.
 */
export default async function lockFolder(folder: string): Promise<() => void> {
  const isWindows = process.platform === 'win32'
  // Some prompts there begin with c:, others with C:, and it's the same folder.
  const path = isWindows ? resolve(folder).toLowerCase() : resolve(folder)
  const name = `services-${createHash('sha1').update(path).digest('hex').slice(0, 16)}`
  if (isWindows) return listen(`\\\\.\\pipe\\${name}`).catch(() => Promise.reject(new FolderInUse(folder)))
  // Whoever deletes the folder under a program that goes on, and begins anew, finds none of its sockets there.
  const releasePath = await hold(folder, join(tmpdir(), name)).catch((error) => {
    if (error instanceof FolderInUse) throw error
  })
  try {
    const releaseFolder = await hold(folder, join(resolve(folder), 'in-use'))
    return () => {
      releaseFolder()
      releasePath?.()
    }
  } catch (error) {
    // Drives of other systems know no sockets. There it holds among programs that share a folder for temporary files.
    if (releasePath && !(error instanceof FolderInUse || isNotWritable(error))) return releasePath
    releasePath?.()
    throw error
  }
}

/** Whoever comes gives a sign first and then looks for others': of two that come at once, one at least sees the other. */
async function hold(folder: string, place: string): Promise<() => void> {
  mkdirSync(place, { recursive: true })
  // A socket's address has room for a hundred letters: a link leads to a folder that lies deep.
  const isDeep = Buffer.byteLength(place) > 80
  const near = isDeep ? join(tmpdir(), `services-${newName()}`) : place
  if (isDeep) symlinkSync(place, near)
  try {
    for (let tries = 0; tries < 5; tries++) {
      const release = await claim(place, near)
      if (release) return release
      // Both may have stepped back. They don't come back at once again.
      await wait(Math.random() * 300)
    }
    throw new FolderInUse(folder)
  } finally {
    if (isDeep) rmSync(near, { force: true })
  }
}

async function claim(place: string, near: string): Promise<(() => void) | undefined> {
  const name = newName()
  const close = await listen(join(near, `${name}.new`))
  // Only what answers gets its name, so that one that doesn't belongs to a program that has ended.
  renameSync(join(place, `${name}.new`), join(place, name))
  const release = () => {
    rmSync(join(place, name), { force: true })
    close()
  }
  for (const entry of readdirSync(place, { withFileTypes: true })) {
    const other = entry.name
    // Copying and synchronising programs may leave something, too.
    if (!entry.isSocket() || other === name || other.endsWith('.new')) continue
    if (await answers(join(near, other))) return void release()
    rmSync(join(place, other), { force: true })
  }
  return release
}

function newName(): string {
  return randomUUID().slice(0, 8)
}

async function listen(path: string): Promise<() => void> {
  const guard = createServer((socket) => socket.destroy())
  await new Promise<void>((done, fail) => {
    guard.once('error', fail)
    // Not through the program that may have started this one, which would go on holding the folder.
    guard.listen({ path, exclusive: true, writableAll: true }, done)
  })
  guard.unref()
  return () => guard.close()
}

function answers(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => {
      socket.destroy()
      resolve(true)
    })
    // Any other failure, such as too many questions, comes from one that lives.
    const none = ['ECONNREFUSED', 'ENOENT', 'ENOTSOCK']
    socket.once('error', ({ code = '' }: NodeJS.ErrnoException) => resolve(!none.includes(code)))
  })
}
