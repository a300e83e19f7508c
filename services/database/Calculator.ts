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

interface Engine {
  database: EmbeddedDatabase
  folder: string
}

/**
 * An engine of its own without any records, for what takes long: the database never waits for it, and what the geometry
 * library is busy with can be ended here. It begins when it's needed, within some seconds, and ends once it rests. While
 * it is busy for long, another one is there for other visitors.
 */
export default class Calculator {
  #queue = new Queue(1, { hasSpare: true })
  #engines = new Set<Promise<Engine>>()
  #free: Promise<Engine> | undefined
  #starts = 0
  #resting: NodeJS.Timeout | undefined

  /** The folder is its own, and empty at first; without one it takes one among the temporary files. */
  constructor(private folder?: string) {}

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
    const end = () =>
      this.#end(engine).catch((error) => console.error('A computing engine has left files:', error))
    signal?.addEventListener('abort', end)
    const began = performance.now()
    let isFit = false
    try {
      const { database } = await engine
      isFit = true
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
      if (isFit && !this.#free && !signal?.aborted && performance.now() - began < long) {
        this.#free = engine
        this.#resting = setTimeout(() => {
          this.#free = undefined
          end()
        }, patience).unref()
      } else end()
    }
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
