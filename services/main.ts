import { chmodSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { FastifyInstance } from 'fastify'
import Catalog from './catalog/Catalog'
import strayNames from './catalog/strayNames'
import type { ServiceEntry } from './catalog/types'
import type Database from './database/Database'
import openDatabase, { openServer } from './database/openDatabase'
import type Table from './database/Table'
import type { Context, Endpoints } from './Endpoints'
import FolderNotWritable, { isNotWritable } from './FolderNotWritable'
import lockFolder from './lockFolder'
import modulesIn from './modulesIn'
import groups from './portal/content/groups'
import delivered from './portal/content/items'
import type WebMap from './portal/content/WebMap'
import Items from './portal/Items'
import { mayRead } from './portal/Portal'
import Tokens from './portal/Tokens'
import Users from './portal/Users'
import createServer from './server'
import type Settings from './settings'
import { readSettings, readSharedSettings, settingsFile } from './settings'
import type Stores from './stores/Stores'
import { ownStores, sharedStores } from './stores/Stores'
import registerRequesters from './turns/requesters'

export interface Options {
  /** 0 takes a free one. */
  port: number
  /** Where data and files are kept; null keeps nothing (tests). */
  folder: string | null
  /** The address of a PostgreSQL server's database; without it, there is one in the folder. */
  database?: string
  /** The address that it listens on; this machine alone if none is named. */
  host?: string
  /** The folder of the built application, if it isn't `dist`. */
  application?: string
  /** Milliseconds that something may be computed, if not as long as usual: tests needn't wait for that. */
  computingLimit?: number
  /** Whether answers can be disturbed by their address, for tests and for trying. */
  switches?: boolean
  onProgress?: (text: string) => void
}

export interface Services {
  /** Without a slash at its end. */
  address: string
  accounts: Settings['accounts']
  /** The file that holds the accounts' passwords; null where nothing is kept. */
  settingsFile: string | null
  close(): Promise<void>
}

/** Another program listens where the services should. */
export class PortInUse extends Error {
  override name = 'PortInUse'

  constructor(public port: number) {
    super(`Port ${port} is in use by another program.`)
  }
}

const built = fileURLToPath(new URL('../dist/', import.meta.url))

export async function startServices(options: Options): Promise<Services> {
  try {
    return await start(options)
  } catch (error) {
    throw options.folder && isNotWritable(error) ? new FolderNotWritable(options.folder) : error
  }
}

async function start(options: Options): Promise<Services> {
  // With a database's server nothing in the folder belongs to one process alone.
  const release = options.folder && !options.database ? await lockFolder(options.folder) : () => {}
  const folder = options.folder ?? mkdtempSync(join(tmpdir(), 'services-'))
  mkdirSync(folder, { recursive: true })
  keepToOwner(folder)
  let server: FastifyInstance | undefined
  let database: Database | undefined

  let closing: Promise<void> | undefined
  const close = () => (closing ??= stop())
  async function stop() {
    // Whoever ends the services gets them ended, whatever is still under way: what was confirmed is on the disk.
    await Promise.race([server?.close(), wait(10_000, undefined, { ref: false })])
    await database?.close()
    if (!options.folder) rmSync(folder, { recursive: true, force: true })
    release()
  }

  try {
    const tables = await modulesIn<Table>('database/tables', '')
    let settings: Settings
    let stores: Stores
    if (options.database) {
      database = await openServer(options.database, tables, options.onProgress)
      settings = await readSharedSettings(database, options.folder, options.onProgress)
      stores = await sharedStores(database)
    } else {
      settings = readSettings(options.folder, options.onProgress)
      database = await openDatabase(join(folder, 'database'), tables, options.onProgress)
      stores = await ownStores(folder)
    }
    database.computingLimit = options.computingLimit ?? database.computingLimit
    const application = join(options.application ?? built, '/')
    server = await createServer(settings, application, stores.counts, options.switches)
    const users = new Users(settings, stores.counts)
    const tokens = new Tokens(settings.tokenSecret, users)
    registerRequesters(server, (request) => tokens.signInOf(request))
    const catalog = new Catalog(await modulesIn<ServiceEntry>('catalog/services', ''), database)
    const maps = (await modulesIn<WebMap>('portal/content', '')).filter(({ id, layers }) => id && layers)
    for (const text of strayNames(catalog, maps)) options.onProgress?.(text)
    const given = delivered(settings, catalog.services, options.switches, maps)
    const { publisher } = settings.accounts
    const items = new Items(stores.archive('portal'), stores.counts, given, publisher.username)
    await items.refresh()
    const context: Context = {
      database,
      stores,
      catalog,
      items,
      settings,
      application,
      folder,
      userOf: (request) => tokens.userOf(request),
      maySee(user, id) {
        const item = items.find(id)
        return !!item && mayRead({ groups }, item, users.find(user))
      },
      may: (user, privilege) => users.may(user, privilege),
    }
    for (const endpoints of await modulesIn<Endpoints>('.', 'endpoints.ts')) await endpoints(server, context)
    await database.started?.()
    const file = options.folder && !options.database ? settingsFile(options.folder) : null
    if (file) options.onProgress?.(`The user names and passwords for signing in are in ${file}`)
    await listen(server, options)
    const { port } = server.server.address() as AddressInfo
    return { address: `http://localhost:${port}`, accounts: settings.accounts, settingsFile: file, close }
  } catch (error) {
    await close()
    throw error
  }
}

/** Passwords, edits and uploads are nothing for others who work on this machine. */
function keepToOwner(folder: string) {
  try {
    chmodSync(folder, 0o700)
  } catch (error) {
    // Who may write in a folder of somebody else's can't close it.
    if ((error as NodeJS.ErrnoException).code !== 'EPERM') throw error
  }
}

async function listen(server: FastifyInstance, { port, host = 'localhost' }: Options) {
  try {
    await server.listen({ port, host })
  } catch (error) {
    throw (error as NodeJS.ErrnoException).code === 'EADDRINUSE' ? new PortInUse(port) : error
  }
}
