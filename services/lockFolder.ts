import { createHash, randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isNotWritable } from './FolderNotWritable'

/** The data folder is in use by services that are already running. */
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
  const releaseTemporaryLock = await acquireLock(folder, join(tmpdir(), name)).catch((error) => {
    if (error instanceof FolderInUse) throw error
  })
  try {
    const releaseFolderLock = await acquireLock(folder, join(resolve(folder), 'in-use'))
    return () => {
      releaseFolderLock()
      releaseTemporaryLock?.()
    }
  } catch (error) {
    // Drives of other systems don't support sockets. There, only programs with the same temporary folder see the lock.
    if (releaseTemporaryLock && !(error instanceof FolderInUse || isNotWritable(error)))
      return releaseTemporaryLock
    releaseTemporaryLock?.()
    throw error
  }
}

/** Each program announces itself before it looks for others, so if two come at once, at least one sees the other. */
async function acquireLock(folder: string, lockPath: string): Promise<() => void> {
  mkdirSync(lockPath, { recursive: true })
  // The path of a socket can only have about 100 characters, so a deep folder is reached through a link.
  const isDeep = Buffer.byteLength(lockPath) > 80
  const shortPath = isDeep ? join(tmpdir(), `services-${newName()}`) : lockPath
  if (isDeep) symlinkSync(lockPath, shortPath)
  try {
    for (let tries = 0; tries < 5; tries++) {
      const release = await tryToLock(lockPath, shortPath)
      if (release) return release
      // If both programs have given way, a random wait keeps them from colliding again.
      await wait(Math.random() * 300)
    }
    throw new FolderInUse(folder)
  } finally {
    if (isDeep) rmSync(shortPath, { force: true })
  }
}

async function tryToLock(lockPath: string, shortPath: string): Promise<(() => void) | undefined> {
  const name = newName()
  const close = await listen(join(shortPath, `${name}.new`))
  // A socket only gets its final name once it accepts connections. So if one doesn't, its program has ended.
  renameSync(join(lockPath, `${name}.new`), join(lockPath, name))
  const release = () => {
    rmSync(join(lockPath, name), { force: true })
    close()
  }
  for (const entry of readdirSync(lockPath, { withFileTypes: true })) {
    const other = entry.name
    // Copying and syncing programs may leave files here, too.
    if (!entry.isSocket() || other === name || other.endsWith('.new')) continue
    if (await acceptsConnections(join(shortPath, other))) return void release()
    rmSync(join(lockPath, other), { force: true })
  }
  return release
}

function newName(): string {
  return randomUUID().slice(0, 8)
}

async function listen(path: string): Promise<() => void> {
  const server = createServer((socket) => socket.destroy())
  await new Promise<void>((done, fail) => {
    server.once('error', fail)
    // Without `exclusive`, a parent process could open the socket, and keep the folder locked after this one ends.
    server.listen({ path, exclusive: true, writableAll: true }, done)
  })
  server.unref()
  return () => server.close()
}

function acceptsConnections(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => {
      socket.destroy()
      resolve(true)
    })
    // Any other error, such as too many connections, means that the program is still running.
    const closedCodes = ['ECONNREFUSED', 'ENOENT', 'ENOTSOCK']
    socket.once('error', ({ code = '' }: NodeJS.ErrnoException) => resolve(!closedCodes.includes(code)))
  })
}
