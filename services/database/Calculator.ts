import { cp, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { isDiskFull, isNotWritable } from '../FolderNotWritable'
import ServiceFault from '../ServiceFault'
import Queue from '../turns/Queue'
import type Database from './Database'
import { DatabaseError, firstCustomSystem, type Row, rethrowForCaller } from './Database'
import EmbeddedDatabase from './EmbeddedDatabase'
import prepareEmptyDatabase from './prepareEmptyDatabase'

/** Milliseconds without work after which an engine is closed to free its memory. */
const idleTimeout = 50_000
/**
 * After this many milliseconds of work, an engine is closed at once, because its memory has grown and never shrinks.
 */
const maxReuseTime = 10_000
/** Milliseconds of work after which another engine is prepared for other visitors. */
const prepareDelay = 3000

interface Engine {
  database: EmbeddedDatabase
  folder: string
}

interface Options {
  /** How many visitors can each use an engine at the same time. */
  maxUsers?: number
  maxWaiting?: number
  /** Whether to prepare another engine during long work, so that the next visitor doesn't wait for its start. */
  preparesNext?: boolean
}

/**
 * Runs long computations in separate engines without any records. They don't hold up the database, and can be stopped
 * even inside the geometry library. An engine starts within seconds when it is needed, and is closed when idle. While
 * one is busy with long work, other visitors get another one.
 */
export default class Calculator {
  #queue: Queue
  #maxUsers: number
  #preparesNext: boolean
  #engines = new Set<Promise<Engine>>()
  #busyCount = 0
  #isClosed = false
  #idleEngine: Promise<Engine> | undefined
  #startCount = 0
  #idleTimer: NodeJS.Timeout | undefined

  /** `folder` must be empty, and used by nothing else. Without it, the engines use temporary folders. */
  constructor(
    private folder?: string,
    { maxUsers = 2, maxWaiting, preparesNext = false }: Options = {},
  ) {
    this.#queue = new Queue(1, { extraSlots: maxUsers - 1, maxWaiting })
    this.#maxUsers = maxUsers
    this.#preparesNext = preparesNext
  }

  /** Runs a computation like `database` would, with the coordinate systems from there. */
  async compute<T extends Row>(database: Database, text: string, parameters: unknown[]): Promise<T[]> {
    const hasCustomSystems = parameters.some((value) => Number(value) >= firstCustomSystem)
    const systems = hasCustomSystems
      ? await database.query('SELECT srid, proj4text FROM spatial_ref_sys WHERE srid >= $1::int', [
          firstCustomSystem,
        ])
      : []
    const runStatement = async (engine: Database) => {
      if (systems.length) {
        await engine.query(
          `INSERT INTO spatial_ref_sys (srid, proj4text)
            SELECT srid, proj4text FROM json_to_recordset($1::text::json) AS systems(srid int, proj4text text)
            ON CONFLICT DO NOTHING`,
          [JSON.stringify(systems)],
        )
      }
      return engine.query<T>(text, parameters)
    }
    return this.withEngine(runStatement, database.computingLimit, { kind: text }).catch(rethrowForCaller)
  }

  /** Lends an engine to `work`. Each statement can take `limit` milliseconds, and the signal cancels the work. */
  withEngine<T>(
    work: (engine: Database) => Promise<T>,
    limit: number,
    options: { kind?: string; signal?: AbortSignal },
  ): Promise<T> {
    return this.#queue.run(() => this.#run(work, limit, options.signal), options)
  }

  async #run<T>(work: (engine: Database) => Promise<T>, limit: number, signal?: AbortSignal): Promise<T> {
    clearTimeout(this.#idleTimer)
    const engine = this.#idleEngine ?? this.#start()
    this.#idleEngine = undefined
    this.#engines.add(engine)
    const discard = () => this.#discard(engine)
    signal?.addEventListener('abort', discard)
    let startedAt = performance.now()
    let isUsable = false
    let prepareTimer: NodeJS.Timeout | undefined
    this.#busyCount++
    try {
      const { database } = await engine
      isUsable = true
      startedAt = performance.now()
      if (this.#preparesNext) prepareTimer = setTimeout(() => this.#prepareNext(), prepareDelay)
      database.timeLimit = limit
      return await work(database)
    } catch (error) {
      signal?.throwIfAborted()
      if (error instanceof DatabaseError || error instanceof ServiceFault) throw error
      // The engine has failed, so the next request starts another one.
      isUsable = false
      throw (await isDiskFull(this.#baseFolder)) ? diskFullError() : error
    } finally {
      signal?.removeEventListener('abort', discard)
      clearTimeout(prepareTimer)
      this.#busyCount--
      if (isUsable && !signal?.aborted && performance.now() - startedAt < maxReuseTime) {
        // Keep this engine, because one that was prepared in the meantime may not have started yet.
        this.#discardIdle()
        this.#idleEngine = engine
      } else discard()
      if (!this.#busyCount) this.#idleTimer = setTimeout(() => this.#discardIdle(), idleTimeout).unref()
    }
  }

  #prepareNext() {
    if (this.#idleEngine || this.#busyCount >= this.#maxUsers || this.#isClosed) return
    const engine = this.#start()
    this.#idleEngine = engine
    this.#engines.add(engine)
    // If the start fails, the next visitor who needs an engine tries again, and gets the error.
    engine.catch(() => {
      this.#engines.delete(engine)
      if (this.#idleEngine === engine) this.#idleEngine = undefined
    })
  }

  #discardIdle() {
    const engine = this.#idleEngine
    this.#idleEngine = undefined
    if (engine) this.#discard(engine)
  }

  #discard(engine: Promise<Engine>) {
    this.#closeEngine(engine).catch((error) =>
      console.error('Deleting the temporary files of a computing engine failed:', error),
    )
  }

  /** A folder on the disk that the engines use. */
  get #baseFolder(): string {
    return this.folder ? dirname(dirname(this.folder)) : tmpdir()
  }

  async #start(): Promise<Engine> {
    const subfolder = this.folder && join(this.folder, String(++this.#startCount))
    if (!subfolder) await removeLeftovers()
    const folder = subfolder ?? (await mkdtemp(join(tmpdir(), `calculator-${process.pid}-`)))
    try {
      await cp(await prepareEmptyDatabase(), folder, { recursive: true })
      const database = new EmbeddedDatabase(folder, { isTemporary: true })
      await database.ready
      return { database, folder }
    } catch (error) {
      const isFull = isNotWritable(error) || (await isDiskFull(this.#baseFolder))
      await rm(folder, { recursive: true, force: true })
      throw isFull ? diskFullError() : error
    }
  }

  async #closeEngine(engine: Promise<Engine>) {
    const { database, folder } = (await engine.catch(() => undefined)) ?? {}
    await database?.close()
    if (folder) await rm(folder, { recursive: true, force: true })
    this.#engines.delete(engine)
  }

  async close(): Promise<void> {
    this.#isClosed = true
    clearTimeout(this.#idleTimer)
    this.#idleEngine = undefined
    await Promise.all([...this.#engines].map((engine) => this.#closeEngine(engine)))
  }
}

function diskFullError(): DatabaseError {
  return new DatabaseError('The disk is full.', '53100', 0)
}

/** Removes the temporary folders of killed processes. Their names contain the process ID. */
async function removeLeftovers() {
  for (const name of await readdir(tmpdir())) {
    const [, processId] = /^calculator-(\d+)-/.exec(name) ?? []
    // Folders of other users can't be removed.
    if (processId && !isRunning(Number(processId)))
      await rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {})
  }
}

function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH'
  }
}
