import { cp, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { hasNoRoom, isNotWritable } from '../FolderNotWritable'
import ServiceFault from '../ServiceFault'
import Queue from '../turns/Queue'
import type Database from './Database'
import { DatabaseError, explain, firstOwnSystem, type Row } from './Database'
import EmbeddedDatabase from './EmbeddedDatabase'
import preparePlain from './preparePlain'

/** Milliseconds without work after which an engine is closed to free its memory. */
const patience = 50_000
/**
 * After this many milliseconds of work, an engine is closed at once, because its memory has grown and never shrinks.
 */
const long = 10_000
/** Milliseconds of work after which another engine is prepared for other visitors. */
const noticed = 3000

interface Engine {
  database: EmbeddedDatabase
  folder: string
}

interface Options {
  /** How many visitors can each use an engine at the same time. */
  people?: number
  mostWaiting?: number
  /** Whether to prepare another engine during long work, so that the next visitor doesn't wait for its start. */
  isAhead?: boolean
}

/**
 * Runs long computations in separate engines without any records. They don't hold up the database, and can be stopped
 * even inside the geometry library. An engine starts within seconds when it is needed, and is closed when idle. While
 * one is busy for long, other visitors get others.
 */
export default class Calculator {
  #queue: Queue
  #people: number
  #isAhead: boolean
  #engines = new Set<Promise<Engine>>()
  #busy = 0
  #isClosed = false
  #free: Promise<Engine> | undefined
  #starts = 0
  #resting: NodeJS.Timeout | undefined

  /** `folder` must be empty, and used by nothing else. Without it, the engines use temporary folders. */
  constructor(
    private folder?: string,
    { people = 2, mostWaiting, isAhead = false }: Options = {},
  ) {
    this.#queue = new Queue(1, { spare: people - 1, mostWaiting })
    this.#people = people
    this.#isAhead = isAhead
  }

  /** Runs a computation like `database` would, with the coordinate systems from there. */
  async compute<T extends Row>(database: Database, text: string, parameters: unknown[]): Promise<T[]> {
    const hasOwn = parameters.some((value) => Number(value) >= firstOwnSystem)
    const systems = hasOwn
      ? await database.query('SELECT srid, proj4text FROM spatial_ref_sys WHERE srid >= $1::int', [
          firstOwnSystem,
        ])
      : []
    const answer = async (engine: Database) => {
      if (systems.length) {
        await engine.query(
          `INSERT INTO spatial_ref_sys (srid, proj4text)
            SELECT srid, proj4text FROM json_to_recordset($1::text::json) AS own(srid int, proj4text text)
            ON CONFLICT DO NOTHING`,
          [JSON.stringify(systems)],
        )
      }
      return engine.query<T>(text, parameters)
    }
    return this.lend(answer, database.computingLimit, { kind: text }).catch(explain)
  }

  /** Lends an engine to `work`. Each statement can take `limit` milliseconds, and the signal cancels the work. */
  lend<T>(
    work: (engine: Database) => Promise<T>,
    limit: number,
    wish: { kind?: string; signal?: AbortSignal },
  ): Promise<T> {
    return this.#queue.run(() => this.#use(work, limit, wish.signal), wish)
  }

  async #use<T>(work: (engine: Database) => Promise<T>, limit: number, signal?: AbortSignal): Promise<T> {
    clearTimeout(this.#resting)
    const engine = this.#free ?? this.#start()
    this.#free = undefined
    this.#engines.add(engine)
    const end = () => this.#letGo(engine)
    signal?.addEventListener('abort', end)
    let began = performance.now()
    let isFit = false
    let noticing: NodeJS.Timeout | undefined
    this.#busy++
    try {
      const { database } = await engine
      isFit = true
      began = performance.now()
      if (this.#isAhead) noticing = setTimeout(() => this.#makeReady(), noticed)
      database.timeLimit = limit
      return await work(database)
    } catch (error) {
      signal?.throwIfAborted()
      if (error instanceof DatabaseError || error instanceof ServiceFault) throw error
      // The engine has failed, so the next request starts another one.
      isFit = false
      throw (await hasNoRoom(this.#place)) ? noRoom() : error
    } finally {
      signal?.removeEventListener('abort', end)
      clearTimeout(noticing)
      this.#busy--
      if (isFit && !signal?.aborted && performance.now() - began < long) {
        // Keep this engine, because one that was prepared in the meantime may not have started yet.
        this.#rest()
        this.#free = engine
      } else end()
      if (!this.#busy) this.#resting = setTimeout(() => this.#rest(), patience).unref()
    }
  }

  #makeReady() {
    if (this.#free || this.#busy >= this.#people || this.#isClosed) return
    const engine = this.#start()
    this.#free = engine
    this.#engines.add(engine)
    // If the start fails, the next visitor who needs an engine tries again, and gets the error.
    engine.catch(() => {
      this.#engines.delete(engine)
      if (this.#free === engine) this.#free = undefined
    })
  }

  #rest() {
    const engine = this.#free
    this.#free = undefined
    if (engine) this.#letGo(engine)
  }

  #letGo(engine: Promise<Engine>) {
    this.#end(engine).catch((error) =>
      console.error('Deleting the temporary files of a computing engine failed:', error),
    )
  }

  /** A folder on the disk that the engines use. */
  get #place(): string {
    return this.folder ? dirname(dirname(this.folder)) : tmpdir()
  }

  async #start(): Promise<Engine> {
    const own = this.folder && join(this.folder, String(++this.#starts))
    if (!own) await removeLeftovers()
    const folder = own ?? (await mkdtemp(join(tmpdir(), `calculator-${process.pid}-`)))
    try {
      await cp(await preparePlain(), folder, { recursive: true })
      const database = new EmbeddedDatabase(folder, { isPassing: true })
      await database.ready
      return { database, folder }
    } catch (error) {
      const isFull = isNotWritable(error) || (await hasNoRoom(this.#place))
      await rm(folder, { recursive: true, force: true })
      throw isFull ? noRoom() : error
    }
  }

  async #end(engine: Promise<Engine>) {
    const { database, folder } = (await engine.catch(() => undefined)) ?? {}
    await database?.close()
    if (folder) await rm(folder, { recursive: true, force: true })
    this.#engines.delete(engine)
  }

  async close(): Promise<void> {
    this.#isClosed = true
    clearTimeout(this.#resting)
    this.#free = undefined
    await Promise.all([...this.#engines].map((engine) => this.#end(engine)))
  }
}

function noRoom(): DatabaseError {
  return new DatabaseError('The disk is full.', '53100', 0)
}

/** Removes the temporary folders of killed processes. Their names contain the process ID. */
async function removeLeftovers() {
  for (const name of await readdir(tmpdir())) {
    const [, owner] = /^calculator-(\d+)-/.exec(name) ?? []
    // Folders of other users can't be removed.
    if (owner && !isRunning(Number(owner)))
      await rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {})
  }
}

function isRunning(owner: number): boolean {
  try {
    return process.kill(owner, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH'
  }
}
