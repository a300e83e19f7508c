import { chmodSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { FastifyInstance } from 'fastify'
import Catalog from './catalog/Catalog'
import findMissingColumns from './catalog/findMissingColumns'
import type { ServiceEntry } from './catalog/types'
import type Database from './database/Database'
import openDatabase, { openServer } from './database/openDatabase'
import type Table from './database/Table'
import type { Context, Endpoints } from './Endpoints'
import FolderNotWritable, { isNotWritable } from './FolderNotWritable'
import { responseLimits } from './handleOnce'
import lockFolder from './lockFolder'
import modulesIn from './modulesIn'
import groups from './portal/content/groups'
import createBuiltInItems from './portal/content/items'
import type WebMap from './portal/content/WebMap'
import Items from './portal/Items'
import { mayRead } from './portal/Portal'
import Tokens from './portal/Tokens'
import Users from './portal/Users'
import createServer from './server'
import type Settings from './settings'
import { readSettings, readSharedSettings, settingsFile } from './settings'
import type Stores from './stores/Stores'
import { createLocalStores, createSharedStores } from './stores/Stores'
import registerRequesters from './turns/requesters'

export interface Options {
  /** 0 picks a free port. */
  port: number
  /** The folder for data and files. With null, nothing is kept, as in tests. */
  folder: string | null
  /** The URL of a PostgreSQL database. Without it, the services create one in the folder. */
  database?: string
  /** The address to listen on. By default, only this machine can connect. */
  host?: string
  /** The folder of the built application, if it isn't `dist`. */
  application?: string
  /** Changes the time limit for computations, in milliseconds, so that tests don't have to wait for it. */
  computingLimit?: number
  /** Whether URLs can request delayed, failed, or incomplete responses for testing. See `switches.ts`. */
  switches?: boolean
  onProgress?: (text: string) => void
}

export interface Services {
  /** Without a trailing slash. */
  url: string
  accounts: Settings['accounts']
  /** The file with the accounts' passwords, or null if there is none. */
  settingsFile: string | null
  close(): Promise<void>
}

/** Another program already listens on the port. */
export class PortInUse extends Error {
  override name = 'PortInUse'

  constructor(public port: number) {
    super(`Port ${port} is in use by another program.`)
  }
}

const defaultApplication = fileURLToPath(new URL('../dist/', import.meta.url))

export async function startServices(options: Options): Promise<Services> {
  try {
    return await start(options)
  } catch (error) {
    throw options.folder && isNotWritable(error) ? new FolderNotWritable(options.folder) : error
  }
}

async function start(options: Options): Promise<Services> {
  // With a database server, several processes can share the folder.
  const release = options.folder && !options.database ? await lockFolder(options.folder) : () => {}
  const folder = options.folder ?? mkdtempSync(join(tmpdir(), 'services-'))
  mkdirSync(folder, { recursive: true })
  restrictToOwner(folder)
  let server: FastifyInstance | undefined
  let database: Database | undefined

  let closing: Promise<void> | undefined
  const close = () => (closing ??= stop())
  async function stop() {
    // Stop waiting for requests in progress after a while. What was confirmed is on the disk.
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
      stores = await createSharedStores(database)
    } else {
      settings = readSettings(options.folder, options.onProgress)
      database = await openDatabase(join(folder, 'database'), tables, options.onProgress)
      stores = await createLocalStores(folder)
    }
    database.computingLimit = options.computingLimit ?? database.computingLimit
    const application = join(options.application ?? defaultApplication, '/')
    server = await createServer(settings, application, stores.counts, options.switches)
    server.decorate('counts', stores.counts)
    server.decorate('responses', stores.temporaryStore('responses', responseLimits))
    const users = new Users(settings, stores.counts)
    const tokens = new Tokens(settings.tokenSecret, users)
    registerRequesters(server, (request) => tokens.signInOf(request))
    const catalog = new Catalog(await modulesIn<ServiceEntry>('catalog/services', ''), database)
    const maps = (await modulesIn<WebMap>('portal/content', '')).filter(({ id, layers }) => id && layers)
    for (const text of findMissingColumns(catalog, maps)) options.onProgress?.(text)
    const builtInItems = createBuiltInItems(settings, catalog.services, options.switches, maps)
    const { publisher } = settings.accounts
    const items = new Items(stores.archive('portal'), stores.counts, builtInItems, publisher.username)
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
      canSeeItem(user, id) {
        const item = items.find(id)
        return !!item && mayRead({ groups }, item, users.find(user))
      },
      hasPrivilege: (user, privilege) => users.hasPrivilege(user, privilege),
    }
    for (const endpoints of await modulesIn<Endpoints>('.', 'endpoints.ts')) await endpoints(server, context)
    await database.releaseStartupLock?.()
    const file = options.folder && !options.database ? settingsFile(options.folder) : null
    if (file) options.onProgress?.(`The user names and passwords for signing in are in ${file}`)
    await listen(server, options)
    const { port } = server.server.address() as AddressInfo
    return { url: `http://localhost:${port}`, accounts: settings.accounts, settingsFile: file, close }
  } catch (error) {
    await close()
    throw error
  }
}

/** Keeps passwords, edits, and uploads from other users of this machine. */
function restrictToOwner(folder: string) {
  try {
    chmodSync(folder, 0o700)
  } catch (error) {
    // The folder may belong to another user, who lets this one write but not change permissions.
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
