import { cp, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import ServiceFault from '../ServiceFault'
import Queue from '../turns/Queue'
import type Database from './Database'
import { DatabaseError, explain, firstOwnSystem, type Row } from './Database'
import EmbeddedDatabase from './EmbeddedDatabase'
import preparePlain from './preparePlain'

/** Milliseconds without work after which it gives back its memory. */
const patience = 5 * 60_000

interface Engine {
  database: EmbeddedDatabase
  folder: string
}

/**
 * An engine of its own without any tables, for what takes long to compute: the database never waits for it, and what
 * the geometry library is busy with can be ended here. It begins when it's needed, within a second, and ends once it
 * rests. While it is busy for long, another one is there for other visitors.
 */
export default class Calculator {
  #queue = new Queue(1, { hasSpare: true })
  #engines = new Set<Promise<Engine>>()
  #free: Promise<Engine> | undefined
  #starts = 0
  #resting: NodeJS.Timeout | undefined

  /** The folder is its own, and holds nothing that lasts; without one it takes one among the temporary files. */
  constructor(private folder?: string) {}

  /** Computes what the database would, whose reference systems it borrows. */
  async compute<T extends Row>(database: Database, text: string, parameters: unknown[]): Promise<T[]> {
    const hasOwn = parameters.some((value) => Number(value) >= firstOwnSystem)
    const systems = hasOwn
      ? await database.query('SELECT srid, proj4text FROM spatial_ref_sys WHERE srid >= $1::int', [
          firstOwnSystem,
        ])
      : []
    const answer = () => this.#answer<T>(database.computingLimit, systems, text, parameters)
    return this.#queue.run(answer, { kind: text }).catch(explain)
  }

  async #answer<T extends Row>(limit: number, systems: Row[], text: string, parameters: unknown[]) {
    clearTimeout(this.#resting)
    const engine = this.#free ?? this.#start()
    this.#free = undefined
    this.#engines.add(engine)
    let isFit = false
    try {
      const { database } = await engine
      isFit = true
      database.timeLimit = limit
      if (systems.length) {
        await database.query(
          `INSERT INTO spatial_ref_sys (srid, proj4text)
            SELECT srid, proj4text FROM json_to_recordset($1::text::json) AS own(srid int, proj4text text)
            ON CONFLICT DO NOTHING`,
          [JSON.stringify(systems)],
        )
      }
      return await database.query<T>(text, parameters)
    } catch (error) {
      // It can't go on: the next question begins another one.
      isFit &&= error instanceof DatabaseError || error instanceof ServiceFault
      throw error
    } finally {
      if (isFit && !this.#free) {
        this.#free = engine
        this.#resting = setTimeout(() => this.close(), patience).unref()
      } else this.#end(engine).catch((error) => console.error('A computing engine has left files:', error))
    }
  }

  async #start(): Promise<Engine> {
    // What a process left that was killed.
    if (this.folder && !this.#starts) await rm(this.folder, { recursive: true, force: true })
    const own = this.folder && join(this.folder, String(++this.#starts))
    if (!own) await removeLeftovers()
    const folder = own ?? (await mkdtemp(join(tmpdir(), `calculator-${process.pid}-`)))
    await cp(await preparePlain(), folder, { recursive: true })
    const database = new EmbeddedDatabase(folder, { isPassing: true })
    try {
      await database.ready
      return { database, folder }
    } catch (error) {
      await rm(folder, { recursive: true, force: true })
      throw error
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
