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

/** Milliseconds without work after which it gives back its memory. */
const patience = 50_000
/** Milliseconds of work after which it does so at once: it has grown, and never shrinks. */
const long = 10_000
/** Milliseconds of work after which another one is made ready for others. */
const noticed = 3000

interface Engine {
  database: EmbeddedDatabase
  folder: string
}

interface Options {
  /** How many visitors have an engine at once, each one of his own. */
  people?: number
  mostWaiting?: number
  /** Whether another one is made ready while somebody works for long: whoever comes next doesn't wait for its start. */
  isAhead?: boolean
}

/**
 * An engine of its own without any records, for what takes long: the database never waits for it, and what the geometry
 * library is busy with can be ended here. It begins when it's needed, within some seconds, and ends once it rests. While
 * it is busy for long, there are others for other visitors.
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

  /** The folder is its own, and empty at first; without one it takes one among the temporary files. */
  constructor(
    private folder?: string,
    { people = 2, mostWaiting, isAhead = false }: Options = {},
  ) {
    this.#queue = new Queue(1, { spare: people - 1, mostWaiting })
    this.#people = people
    this.#isAhead = isAhead
  }

  /** Computes what the database would, whose reference systems it borrows. */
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

  /** Hands over an engine, whose statements may take so many milliseconds; with the signal its work ends. */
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
      // It can't go on: the next question begins another one.
      isFit = false
      throw (await hasNoRoom(this.#place)) ? noRoom() : error
    } finally {
      signal?.removeEventListener('abort', end)
      clearTimeout(noticing)
      this.#busy--
      if (isFit && !signal?.aborted && performance.now() - began < long) {
        // One that was made ready meanwhile may not have started yet.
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
    // Whoever needs it tries again, and hears why there is none.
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
    this.#end(engine).catch((error) => console.error('A computing engine has left files:', error))
  }

  /** A folder on the disk that engines work on. */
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
  return new DatabaseError('There is no room.', '53100', 0)
}

/** Each folder among the temporary files bears the number of its process, which may have been killed. */
async function removeLeftovers() {
  for (const name of await readdir(tmpdir())) {
    const [, owner] = /^calculator-(\d+)-/.exec(name) ?? []
    // What isn't ours stays.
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
