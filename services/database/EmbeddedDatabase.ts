import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import Queue from '../turns/Queue'
import { currentRequester, RequestAbandoned } from '../turns/requesters'
import type Calculator from './Calculator'
import { quote } from './columns'
import type Database from './Database'
import {
  changes,
  DatabaseError,
  effortOf,
  isReading,
  isTooLong,
  lightEffort,
  longestReading,
  missing,
  outcomeUnknown,
  type Row,
  type Statement,
  tooLong,
  unreachable,
} from './Database'
import { readStamps } from './stamps'

interface Message {
  statements?: Statement[]
  transaction?: boolean
  /** Whether this belongs to a transaction in parts. Until that ends, nobody else can change anything. */
  isPart?: boolean
  /**
   * Whether this is a separate change. It first ends any unfinished transaction in parts, which would block it forever.
   */
  isWhole?: boolean
  /** Ends a transaction in parts: if its first part was committed, all others are, or else none. */
  settles?: boolean
  close?: boolean
}

interface Answer {
  results?: Row[][]
  error?: { message: string; code?: string; statement: number }
  ready?: boolean
  flags?: Flags
  clock?: string
  /** Whether the worker should be restarted, because it has stopped responding or uses too much memory. */
  isSpent?: boolean
  /** The number of changes to each table, if there may be new ones. */
  stamps?: Record<string, string>
}

/** Writing 1 at these places stops the running statement. */
interface Flags {
  numbers: Int32Array
  places: number[]
}

interface Running {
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
  courtesy?: number
}

/**
 * Milliseconds for a statement to stop when asked. After that, its thread is ended. For temporary databases, the time
 * is shorter, because a new thread starts faster than some operations on shapes stop.
 */
const [patience, shortPatience] = [5000, 500]

/** Milliseconds between cleanups of a database that changes. */
const untidy = 5 * 60_000

/** Milliseconds between attempts to restart a database. */
const pause = 5000

/** The most parts that a transaction is divided into. The worker's database has room for this many. */
const mostParts = 100

/** Milliseconds that a computation may take in this database, if it can also run elsewhere. */
const longestComputing = 250

/** Milliseconds that a statement may take in a `workshop`, which is as long as a job may take. */
const longestWork = 600_000

interface Options {
  /** Whether the data is temporary, and doesn't have to survive a power failure. */
  isPassing?: boolean
  /** Runs computations that take long. */
  calculator?: Calculator
  /** Runs work that takes minutes. */
  workshop?: Calculator
}

/** In PostgreSQL, text ends at a null character, and some functions fail there. */
function hasNull(value: unknown): boolean {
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
  #changing = new Queue(1)
  /** The latest start. If it fails, statements that wait for it get the error. */
  #start: Promise<void>
  #flags: Flags | undefined
  /** The file that contains the thread's processing time. */
  #clock = ''
  #running: Running | undefined
  #timer: NodeJS.Timeout | undefined
  #ended: Error | undefined
  #stamps: Record<string, string> = {}
  #tidied = { since: performance.now(), stamps: this.#stamps }

  constructor(
    private folder: string,
    private options: Options = {},
  ) {
    this.ready = this.#begin()
    this.#start = this.ready
    // Callers who await `ready` get the error. If nobody does, it must not end the process.
    this.ready.catch((error) => this.#end(error))
  }

  async query<T extends Row = Row>(text: string, parameters: unknown[] = []): Promise<T[]> {
    const [rows] = await this.#run({ statements: [{ text, parameters }] })
    return rows as T[]
  }

  async compute<T extends Row = Row>(
    text: string,
    parameters: unknown[] = [],
    effort = effortOf(parameters),
  ): Promise<T[]> {
    const { calculator } = this.options
    if (!calculator) return this.query<T>(text, parameters)
    if (effort <= lightEffort) {
      try {
        const [rows] = await this.#run({ statements: [{ text, parameters }] }, { limit: longestComputing })
        return rows as T[]
      } catch (error) {
        if (!isTooLong(error)) throw error
      }
    }
    return calculator.compute<T>(this, text, parameters)
  }

  transaction(statements: Statement[], inParts = false): Promise<Row[][]> {
    if (!inParts) return this.#run({ statements, transaction: true })
    return this.#changing.run(() => this.#changeInParts(statements), { isNeeded: true })
  }

  /** Prepared transactions survive restarts, and nobody sees their changes before they are committed. */
  async #changeInParts(statements: Statement[]): Promise<Row[][]> {
    const results: Row[][] = []
    const size = Math.ceil(statements.length / mostParts)
    try {
      for (let from = 0; from < statements.length; from += size) {
        const isLast = from + size >= statements.length
        const before = [
          // Fails if the database has restarted in the meantime.
          { text: `SELECT FROM pg_prepared_xacts WHERE gid = '0'`, required: from && 1 },
          // Only the last part counts changes, because two parts can't change the same row.
          { text: `SET LOCAL session_replication_role = ${isLast ? 'origin' : 'replica'}` },
        ]
        const part = [...before, ...statements.slice(from, from + size)]
        const rows = await this.#run({
          statements: [...part, { text: `PREPARE TRANSACTION '${from / size}'` }],
          transaction: true,
          isPart: true,
        }).catch((error) => {
          if (!(error instanceof DatabaseError)) throw error
          const place = error.statement - before.length
          throw place < 0 ? unreachable : new DatabaseError(error.message, error.code, from + place)
        })
        results.push(...rows.slice(before.length, -1))
      }
      const end = { statements: [{ text: `COMMIT PREPARED '0'` }], isPart: true, settles: true }
      await this.#run(end).catch(() => {
        throw outcomeUnknown
      })
      return results
    } catch (error) {
      await this.#run({ isPart: true, settles: true })
      throw error
    }
  }

  workshop<T>(work: (workshop: Database) => Promise<T>, signal: AbortSignal): Promise<T> {
    const { workshop } = this.options
    return workshop ? workshop.lend(work, longestWork, { signal }) : work(this)
  }

  async stampOf(tables: string[]): Promise<string> {
    return tables.map((table) => this.#stamps[table] ?? 0).join()
  }

  async close(): Promise<void> {
    const patience = () => wait(5000, undefined, { ref: false })
    const { calculator, workshop, isPassing } = this.options
    // Don't wait for an endless statement. What was committed is safe.
    if (!isPassing) await Promise.race([this.#run({ close: true }).catch(() => {}), patience()])
    this.#end(new Error('The database is closed.'))
    await Promise.race([
      Promise.all([this.#worker.terminate(), calculator?.close(), workshop?.close()]),
      patience(),
    ])
  }

  #run(message: Message, given?: Limits): Promise<Row[][]> {
    if (this.#ended) return Promise.reject(this.#ended)
    const { statements = [], transaction, isPart, close } = message
    const unfit = statements.findIndex(({ parameters }) => parameters?.some(hasNull))
    if (unfit >= 0)
      return Promise.reject(new DatabaseError('Text can’t contain the null character.', '22021', unfit))
    const isNeeded = transaction || isPart || close || !statements.every(isReading)
    const isChange = !isPart && !close && statements.some(({ text }) => changes.test(text))
    const requester = isNeeded ? undefined : currentRequester()
    const work = async () => {
      await this.#start
      if (this.#ended) throw this.#ended
      const isAlone = isNeeded || this.options.isPassing
      const limits = given ?? { limit: this.timeLimit, courtesy: isAlone ? undefined : longestReading }
      return new Promise<Row[][]>((resolve, reject) => {
        this.#running = { statements, resolve, reject }
        this.#watch(this.#running, limits, requester)
        this.#worker.postMessage({ ...message, isWhole: isChange })
      })
    }
    const wish = { kind: statements[0]?.text, isNeeded, isLast: close }
    const enter = () => this.#queue.run(work, wish)
    return isChange ? this.#changing.run(enter, wish) : enter()
  }

  /**
   * Cleans up changed tables and the log of changes, which would otherwise grow forever. Normally, PostgreSQL has
   * separate processes for this.
   */
  #tidy() {
    const { since, stamps } = this.#tidied
    if (performance.now() - since < untidy) return
    this.#tidied = { since: performance.now(), stamps: this.#stamps }
    const changed = Object.keys(this.#stamps).filter((name) => this.#stamps[name] !== stamps[name])
    for (const text of [...changed.map((name) => `VACUUM ${quote(name)}`), 'CHECKPOINT'])
      this.#run({ statements: [{ text }] }).catch(() => {})
  }

  #watch(task: Running, { limit, courtesy = limit }: Limits, requester: ReturnType<typeof currentRequester>) {
    const [began, worked] = [performance.now(), this.#worked()]
    let end = Number.POSITIVE_INFINITY
    this.#timer = setInterval(() => {
      const now = performance.now()
      if (!task.reason) {
        const work = this.#worked() - worked
        const isLate =
          work > (this.#queue.isAwaited ? Math.min(courtesy, limit) : limit) || now - began > 4 * limit
        if (!isLate && !requester?.isGone) return
        task.reason = isLate ? new DatabaseError(tooLong, undefined, 0) : new RequestAbandoned()
        end = now + (this.#flags ? (this.options.isPassing ? shortPatience : patience) : 0)
      }
      for (const place of this.#flags?.places ?? []) this.#flags!.numbers[place] = 1
      // The response may have arrived while this thread was busy.
      if (now >= end) setImmediate(() => this.#running === task && this.#restart(task.reason!))
    }, 50)
  }

  /** The thread's processing time in milliseconds. On a busy machine, even a fast statement can take long. */
  #worked(): number {
    try {
      return Number.parseInt(readFileSync(this.#clock, 'latin1'), 10) / 1e6
    } catch {
      return performance.now()
    }
  }

  #settle({ results = [], error, isSpent }: Answer) {
    clearInterval(this.#timer)
    const task = this.#running
    this.#running = undefined
    if (isSpent) this.#restart(new Error('It used too much memory.'))
    if (!error) task?.resolve(results)
    else if (task?.reason) task.reject(task.reason)
    else task?.reject(new DatabaseError(error.message, error.code, error.statement))
  }

  #begin(): Promise<void> {
    const worker = new Worker(new URL('./worker.mjs', import.meta.url), {
      workerData: { folder: this.folder, isPassing: this.options.isPassing, readStamps, missing },
    })
    this.#worker = worker
    let isReady = false
    return new Promise((resolve, reject) => {
      worker.on('message', (answer: Answer) => {
        this.#stamps = answer.stamps ?? this.#stamps
        if (!answer.ready) {
          this.#settle(answer)
          if (answer.stamps) this.#tidy()
          return
        }
        isReady = true
        this.#flags = answer.flags
        this.#clock = answer.clock ?? ''
        resolve()
      })
      const fail = (error: Error) => {
        if (this.#ended) return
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
    this.#beginAgain(this.#worker.terminate())
    this.#running = undefined
    task?.reject(reason)
  }

  /** Starts the database again. On a full disk, this fails, and is repeated until there is space. */
  #beginAgain(before: Promise<unknown>, isFirst = true) {
    this.#start = before
      .then(() => {
        if (!this.#ended) return this.#begin()
      })
      .catch((error) => {
        // A temporary database is replaced by a new one, which is faster than waiting for this one to recover.
        if (this.options.isPassing) return this.#end(error)
        if (isFirst) console.error(`The database can't start and will keep trying: ${error}`)
        this.#beginAgain(wait(pause, undefined, { ref: false }), false)
        throw unreachable
      })
    this.#start.catch(() => {})
  }

  #end(error: Error) {
    this.#ended = error
    clearInterval(this.#timer)
    this.#running?.reject(error)
    this.#running = undefined
    for (const queue of [this.#queue, this.#changing]) queue.refuseAll(error)
  }
}
