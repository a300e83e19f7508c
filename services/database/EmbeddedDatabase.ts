import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import Queue from '../turns/Queue'
import { currentRequester, RequestAbandoned } from '../turns/requesters'
import type Calculator from './Calculator'
import { quote } from './columns'
import type Database from './Database'
import {
  changeKeywords,
  DatabaseError,
  estimateEffort,
  isReadOnly,
  isTimeout,
  maxReadTime,
  moderateEffort,
  noDataFound,
  type Row,
  type Statement,
  timeoutMessage,
  unknownOutcomeFault,
  unreachableFault,
} from './Database'
import { stampsQuery } from './stamps'

interface WorkerRequest {
  statements?: Statement[]
  transaction?: boolean
  /** Whether this belongs to a transaction in parts. Until that ends, nobody else can change anything. */
  isPart?: boolean
  /**
   * Whether this is a separate change. It first ends any unfinished transaction in parts, which would block it forever.
   */
  isSeparateChange?: boolean
  /** Ends a transaction in parts: if its first part was committed, all others are, or else none. */
  endsTransaction?: boolean
  close?: boolean
}

interface WorkerResponse {
  results?: Row[][]
  error?: { message: string; code?: string; statement: number }
  ready?: boolean
  flags?: Flags
  cpuTimeFile?: string
  /** Whether the worker should be restarted, because it has stopped responding or uses too much memory. */
  needsRestart?: boolean
  /** The number of changes to each table, if there may be new ones. */
  stamps?: Record<string, string>
}

/** Writing 1 at these indexes stops the running statement. */
interface Flags {
  numbers: Int32Array
  indexes: number[]
}

interface RunningTask {
  statements: Statement[]
  /** Why the statements were stopped. */
  reason?: Error
  resolve(results: Row[][]): void
  reject(error: Error): void
}

interface Limits {
  /** The time limit in milliseconds. */
  limit: number
  /** Milliseconds after which the statement is stopped if others are waiting. */
  busyLimit?: number
}

/**
 * Milliseconds for a statement to stop when asked. After that, its thread is ended. For temporary databases, the time
 * is shorter, because a new thread starts faster than some operations on shapes stop.
 */
const [stopTimeout, shortStopTimeout] = [5000, 500]

/** Milliseconds between cleanups of a database that changes. */
const cleanupInterval = 5 * 60_000

/** Milliseconds between attempts to restart a database. */
const restartInterval = 5000

/** The most parts that a transaction is divided into. The worker's database has room for this many. */
const maxParts = 100

/** Milliseconds that a computation may take in this database, if it can also run elsewhere. */
const maxComputeTime = 250

/** Milliseconds that a statement may take in a database for long work, which is as long as a job may take. */
const maxWorkTime = 600_000

interface Options {
  /** Whether the data is temporary, and doesn't have to survive a power failure. */
  isTemporary?: boolean
  /** Runs computations that take long. */
  calculator?: Calculator
  /** Runs work that takes minutes. */
  scratchDatabases?: Calculator
}

/** In PostgreSQL, text ends at a null character, and some functions fail there. */
function hasNullCharacter(value: unknown): boolean {
  return typeof value === 'string' && value.includes('\0')
}

/**
 * PostgreSQL with PostGIS in a worker thread. There is only one connection, so statements run one after the other,
 * while the server keeps responding to requests that need no data. A statement that only reads is stopped when others
 * have waited long enough. Some input sends the geometry library into an endless loop that can't be stopped. Then
 * another thread takes over.
 */
export default class EmbeddedDatabase implements Database {
  timeLimit = 30_000
  computingLimit = 15_000
  readonly ready: Promise<void>
  #worker!: Worker
  #queue = new Queue(1)
  /** All changes go through this queue first, because a transaction in parts keeps out others until it ends. */
  #changeQueue = new Queue(1)
  /** The latest start. If it fails, statements that wait for it get the error. */
  #startup: Promise<void>
  #flags: Flags | undefined
  /** The file that contains the thread's processing time. */
  #cpuTimeFile = ''
  #running: RunningTask | undefined
  #timer: NodeJS.Timeout | undefined
  #endReason: Error | undefined
  #stamps: Record<string, string> = {}
  #lastCleanup = { since: performance.now(), stamps: this.#stamps }

  constructor(
    private folder: string,
    private options: Options = {},
  ) {
    this.ready = this.#startWorker()
    this.#startup = this.ready
    // Callers who await `ready` get the error. If nobody does, it must not end the process.
    this.ready.catch((error) => this.#shutDown(error))
  }

  async query<T extends Row = Row>(text: string, parameters: unknown[] = []): Promise<T[]> {
    const [rows] = await this.#run({ statements: [{ text, parameters }] })
    return rows as T[]
  }

  async compute<T extends Row = Row>(
    text: string,
    parameters: unknown[] = [],
    effort = estimateEffort(parameters),
  ): Promise<T[]> {
    const { calculator } = this.options
    if (!calculator) return this.query<T>(text, parameters)
    if (effort <= moderateEffort) {
      try {
        const [rows] = await this.#run({ statements: [{ text, parameters }] }, { limit: maxComputeTime })
        return rows as T[]
      } catch (error) {
        if (!isTimeout(error)) throw error
      }
    }
    return calculator.compute<T>(this, text, parameters)
  }

  transaction(statements: Statement[], inParts = false): Promise<Row[][]> {
    if (!inParts) return this.#run({ statements, transaction: true })
    return this.#changeQueue.run(() => this.#changeInParts(statements), { isNeeded: true })
  }

  /** Prepared transactions survive restarts, and nobody sees their changes before they are committed. */
  async #changeInParts(statements: Statement[]): Promise<Row[][]> {
    const results: Row[][] = []
    const partSize = Math.ceil(statements.length / maxParts)
    try {
      for (let from = 0; from < statements.length; from += partSize) {
        const isLast = from + partSize >= statements.length
        const setup = [
          // Fails if the database has restarted in the meantime.
          { text: `SELECT FROM pg_prepared_xacts WHERE gid = '0'`, required: from && 1 },
          // Only the last part counts changes, because two parts can't change the same row.
          { text: `SET LOCAL session_replication_role = ${isLast ? 'origin' : 'replica'}` },
        ]
        const part = [...setup, ...statements.slice(from, from + partSize)]
        const rows = await this.#run({
          statements: [...part, { text: `PREPARE TRANSACTION '${from / partSize}'` }],
          transaction: true,
          isPart: true,
        }).catch((error) => {
          if (!(error instanceof DatabaseError)) throw error
          const index = error.statementIndex - setup.length
          throw index < 0 ? unreachableFault : new DatabaseError(error.message, error.code, from + index)
        })
        results.push(...rows.slice(setup.length, -1))
      }
      const commit = { statements: [{ text: `COMMIT PREPARED '0'` }], isPart: true, endsTransaction: true }
      await this.#run(commit).catch(() => {
        throw unknownOutcomeFault
      })
      return results
    } catch (error) {
      await this.#run({ isPart: true, endsTransaction: true })
      throw error
    }
  }

  scratchDatabase<T>(work: (scratchDatabase: Database) => Promise<T>, signal: AbortSignal): Promise<T> {
    const { scratchDatabases } = this.options
    return scratchDatabases ? scratchDatabases.withEngine(work, maxWorkTime, { signal }) : work(this)
  }

  async stampOf(tables: string[]): Promise<string> {
    return tables.map((table) => this.#stamps[table] ?? 0).join()
  }

  async close(): Promise<void> {
    const timeout = () => wait(5000, undefined, { ref: false })
    const { calculator, scratchDatabases, isTemporary } = this.options
    // Don't wait for an endless statement. What was committed is safe.
    if (!isTemporary) await Promise.race([this.#run({ close: true }).catch(() => {}), timeout()])
    this.#shutDown(new Error('The database is closed.'))
    await Promise.race([
      Promise.all([this.#worker.terminate(), calculator?.close(), scratchDatabases?.close()]),
      timeout(),
    ])
  }

  #run(message: WorkerRequest, customLimits?: Limits): Promise<Row[][]> {
    if (this.#endReason) return Promise.reject(this.#endReason)
    const { statements = [], transaction, isPart, close } = message
    const invalidIndex = statements.findIndex(({ parameters }) => parameters?.some(hasNullCharacter))
    if (invalidIndex >= 0)
      return Promise.reject(
        new DatabaseError('Text can’t contain the null character.', '22021', invalidIndex),
      )
    const isNeeded = transaction || isPart || close || !statements.every(isReadOnly)
    const isChange = !isPart && !close && statements.some(({ text }) => changeKeywords.test(text))
    const requester = isNeeded ? undefined : currentRequester()
    const work = async () => {
      await this.#startup
      if (this.#endReason) throw this.#endReason
      const hasPriority = isNeeded || this.options.isTemporary
      const limits = customLimits ?? {
        limit: this.timeLimit,
        busyLimit: hasPriority ? undefined : maxReadTime,
      }
      return new Promise<Row[][]>((resolve, reject) => {
        this.#running = { statements, resolve, reject }
        this.#watch(this.#running, limits, requester)
        this.#worker.postMessage({ ...message, isSeparateChange: isChange })
      })
    }
    const queueOptions = { kind: statements[0]?.text, isNeeded, isLast: close }
    const enqueue = () => this.#queue.run(work, queueOptions)
    return isChange ? this.#changeQueue.run(enqueue, queueOptions) : enqueue()
  }

  /**
   * Cleans up changed tables and the log of changes, which would otherwise grow forever. Normally, PostgreSQL has
   * separate processes for this.
   */
  #cleanUp() {
    const { since, stamps } = this.#lastCleanup
    if (performance.now() - since < cleanupInterval) return
    this.#lastCleanup = { since: performance.now(), stamps: this.#stamps }
    const changed = Object.keys(this.#stamps).filter((name) => this.#stamps[name] !== stamps[name])
    for (const text of [...changed.map((name) => `VACUUM ${quote(name)}`), 'CHECKPOINT'])
      this.#run({ statements: [{ text }] }).catch(() => {})
  }

  #watch(
    task: RunningTask,
    { limit, busyLimit = limit }: Limits,
    requester: ReturnType<typeof currentRequester>,
  ) {
    const [startedAt, cpuTimeBefore] = [performance.now(), this.#readCpuTime()]
    let deadline = Number.POSITIVE_INFINITY
    this.#timer = setInterval(() => {
      const now = performance.now()
      if (!task.reason) {
        const cpuTime = this.#readCpuTime() - cpuTimeBefore
        const isLate =
          cpuTime > (this.#queue.hasWaiting ? Math.min(busyLimit, limit) : limit) ||
          now - startedAt > 4 * limit
        if (!isLate && !requester?.isGone) return
        task.reason = isLate ? new DatabaseError(timeoutMessage, undefined, 0) : new RequestAbandoned()
        deadline = now + (this.#flags ? (this.options.isTemporary ? shortStopTimeout : stopTimeout) : 0)
      }
      for (const index of this.#flags?.indexes ?? []) this.#flags!.numbers[index] = 1
      // The response may have arrived while this thread was busy.
      if (now >= deadline) setImmediate(() => this.#running === task && this.#restart(task.reason!))
    }, 50)
  }

  /** The thread's processing time in milliseconds. On a busy machine, even a fast statement can take long. */
  #readCpuTime(): number {
    try {
      return Number.parseInt(readFileSync(this.#cpuTimeFile, 'latin1'), 10) / 1e6
    } catch {
      return performance.now()
    }
  }

  #finishTask({ results = [], error, needsRestart }: WorkerResponse) {
    clearInterval(this.#timer)
    const task = this.#running
    this.#running = undefined
    if (needsRestart) this.#restart(new Error('It used too much memory.'))
    if (!error) task?.resolve(results)
    else if (task?.reason) task.reject(task.reason)
    else task?.reject(new DatabaseError(error.message, error.code, error.statement))
  }

  #startWorker(): Promise<void> {
    const worker = new Worker(new URL('./worker.mjs', import.meta.url), {
      workerData: {
        folder: this.folder,
        isTemporary: this.options.isTemporary,
        readStamps: stampsQuery,
        noDataFound,
      },
    })
    this.#worker = worker
    let isReady = false
    return new Promise((resolve, reject) => {
      worker.on('message', (response: WorkerResponse) => {
        this.#stamps = response.stamps ?? this.#stamps
        if (!response.ready) {
          this.#finishTask(response)
          if (response.stamps) this.#cleanUp()
          return
        }
        isReady = true
        this.#flags = response.flags
        this.#cpuTimeFile = response.cpuTimeFile ?? ''
        resolve()
      })
      const fail = (error: Error) => {
        if (this.#endReason) return
        if (isReady) this.#restart(error)
        else reject(error)
      }
      worker.on('error', (error) => fail(error as Error))
      worker.on('exit', () => fail(new Error('The database has stopped.')))
    })
  }

  /** Ends the running statement. The others wait for the new thread, and committed changes are kept. */
  #restart(reason: Error) {
    const task = this.#running
    console.error(`The database is restarting: ${reason.message}`)
    // The statements don't contain values from requests, so they can be logged.
    if (task)
      console.error(
        task.statements
          .map(({ text }) => text.slice(0, 500))
          .join('\n')
          .slice(0, 2000),
      )
    clearInterval(this.#timer)
    this.#worker.removeAllListeners()
    this.#flags = undefined
    this.#startWithRetries(this.#worker.terminate())
    this.#running = undefined
    task?.reject(reason)
  }

  /** Starts the database again. On a full disk, this fails, and is repeated until there is space. */
  #startWithRetries(after: Promise<unknown>, isFirst = true) {
    this.#startup = after
      .then(() => {
        if (!this.#endReason) return this.#startWorker()
      })
      .catch((error) => {
        // A temporary database is replaced by a new one, which is faster than waiting for this one to recover.
        if (this.options.isTemporary) return this.#shutDown(error)
        if (isFirst) console.error(`The database can't start and will keep trying: ${error}`)
        this.#startWithRetries(wait(restartInterval, undefined, { ref: false }), false)
        throw unreachableFault
      })
    this.#startup.catch(() => {})
  }

  #shutDown(error: Error) {
    this.#endReason = error
    clearInterval(this.#timer)
    this.#running?.reject(error)
    this.#running = undefined
    for (const queue of [this.#queue, this.#changeQueue]) queue.rejectAll(error)
  }
}
