import { createHash, randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isNotWritable } from './FolderNotWritable'

/** Other services that are already running use the data folder. */
export class FolderInUse extends Error {
  override name = 'FolderInUse'

  constructor(public folder: string) {
    super(`The services are already running with the data in ${folder}. Stop them first.`)
  }
}

/**
 * Locks the data folder, because two databases would destroy each other's files. The lock is a socket in the folder: it
 * accepts connections as long as its program exists, even if that is paused or runs in another container, and never
 * afterwards. Returns a function that releases the folder.
 */
export default async function lockFolder(folder: string): Promise<() => void> {
  const isWindows = process.platform === 'win32'
  // Some prompts use c: and others C: for the same drive.
  const path = isWindows ? resolve(folder).toLowerCase() : resolve(folder)
  const name = `services-${createHash('sha1').update(path).digest('hex').slice(0, 16)}`
  if (isWindows) return listen(`\\\\.\\pipe\\${name}`).catch(() => Promise.reject(new FolderInUse(folder)))
  // A second lock in the temporary folder also works if someone deletes the data folder while its services are running.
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
    // Drives of other systems don't support sockets. There, only programs with the same temporary folder see the lock.
    if (releasePath && !(error instanceof FolderInUse || isNotWritable(error))) return releasePath
    releasePath?.()
    throw error
  }
}

/** Each program announces itself before it looks for others, so if two come at once, at least one sees the other. */
async function hold(folder: string, place: string): Promise<() => void> {
  mkdirSync(place, { recursive: true })
  // The path of a socket can only have about 100 characters, so a deep folder is reached through a link.
  const isDeep = Buffer.byteLength(place) > 80
  const near = isDeep ? join(tmpdir(), `services-${newName()}`) : place
  if (isDeep) symlinkSync(place, near)
  try {
    for (let tries = 0; tries < 5; tries++) {
      const release = await claim(place, near)
      if (release) return release
      // If both programs have given way, a random wait keeps them from colliding again.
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
  // A socket only gets its final name once it accepts connections. So if one doesn't, its program has ended.
  renameSync(join(place, `${name}.new`), join(place, name))
  const release = () => {
    rmSync(join(place, name), { force: true })
    close()
  }
  for (const entry of readdirSync(place, { withFileTypes: true })) {
    const other = entry.name
    // Copying and syncing programs may leave files here, too.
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
    // Without `exclusive`, a parent process could open the socket, and keep the folder locked after this one ends.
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
    // Any other error, such as too many connections, means that the program is still running.
    const none = ['ECONNREFUSED', 'ENOENT', 'ENOTSOCK']
    socket.once('error', ({ code = '' }: NodeJS.ErrnoException) => resolve(!none.includes(code)))
  })
}
