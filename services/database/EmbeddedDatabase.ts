import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { currentAsker } from './askers'
import type Calculator from './Calculator'
import type Database from './Database'
import {
  away,
  DatabaseError,
  effortOf,
  explain,
  firstOwnSystem,
  lightEffort,
  type Row,
  type Statement,
  tooLong,
} from './Database'
import Queue, { isUnwanted, type Task } from './Queue'
import { readStamps } from './stamps'

interface Answer {
  results?: Row[][]
  error?: { message: string; code?: string; statement: number; silent?: boolean }
  ready?: boolean
  /** Whether it has taken so much memory that it had better begin anew. */
  isSpent?: boolean
  /** The changes of each table, where there may be new ones. */
  stamps?: Record<string, string>
}

/** Whether the thread still answers; one that doesn't is replaced before anybody waits for it. */
const probe: Task = {
  message: { statements: [{ text: 'SELECT 1' }] },
  limit: 1000,
  resolve: () => {},
  reject: () => {},
}

/** A long statement that nobody waits for is given up after so many milliseconds: starting again takes some, too. */
const patience = 5000

/** Milliseconds until a database that couldn't start again tries once more. */
const pause = 5000

interface Options {
  /** What it holds needn't outlast a power cut. */
  isPassing?: boolean
  /** Where it has what takes long computed. */
  calculator?: Calculator
}

/** PostgreSQL's texts end there, and some of its functions with them. */
function hasNull(value: unknown): boolean {
  return typeof value === 'string' && value.includes('\0')
}

/**
 * PostgreSQL with PostGIS inside a worker thread: one connection, so statements run one after the other
 * while the server goes on answering what needs no data. Some input sends the geometry library round in
 * circles; the thread is then ended and another one takes over.
 */
export default class EmbeddedDatabase implements Database {
  timeLimit = 30_000
  readonly ready: Promise<void>
  #worker!: Worker
  #waiting = new Queue()
  #running: Task | undefined
  #began = 0
  #timer: NodeJS.Timeout | undefined
  #isReady = false
  #ended: Error | undefined
  #stamps: Record<string, string> = {}

  constructor(
    private folder: string,
    private options: Options = {},
  ) {
    this.ready = this.#start()
    // Whoever awaits it hears of a failure; one that nobody awaits must not end the process.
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
    if (!calculator || effort <= lightEffort) return this.query<T>(text, parameters)
    const hasOwn = parameters.some((value) => Number(value) >= firstOwnSystem)
    const systems = hasOwn
      ? await this.query('SELECT srid, proj4text FROM spatial_ref_sys WHERE srid >= $1::int', [
          firstOwnSystem,
        ])
      : []
    return calculator.query<T>(text, parameters, systems).catch(explain)
  }

  transaction(statements: Statement[]): Promise<Row[][]> {
    return this.#run({ statements, transaction: true })
  }

  async stampOf(tables: string[]): Promise<string> {
    return tables.map((table) => this.#stamps[table] ?? 0).join()
  }

  async close(): Promise<void> {
    const patience = () => wait(5000, undefined, { ref: false })
    // A statement that goes on and on is not waited for: what was committed is safe.
    await Promise.race([this.#run({ close: true }).catch(() => {}), patience()])
    this.#end(new Error('The database is closed.'))
    await Promise.race([
      Promise.all([this.#worker.terminate(), this.options.calculator?.close()]),
      patience(),
    ])
  }

  #run(message: Task['message']): Promise<Row[][]> {
    if (this.#ended) return Promise.reject(this.#ended)
    const unfit = message.statements?.findIndex(({ parameters }) => parameters?.some(hasNull)) ?? -1
    if (unfit >= 0) return Promise.reject(new DatabaseError('A text holds the character 0.', '22021', unfit))
    return new Promise((resolve, reject) => {
      this.#waiting.add({ message, asker: currentAsker(), resolve, reject })
      this.#next()
    })
  }

  #start(): Promise<void> {
    this.#isReady = false
    const worker = new Worker(new URL('./worker.mjs', import.meta.url), {
      workerData: { folder: this.folder, isPassing: this.options.isPassing, readStamps },
    })
    this.#worker = worker
    return new Promise((resolve, reject) => {
      worker.on('message', (answer: Answer) => {
        this.#stamps = answer.stamps ?? this.#stamps
        if (!answer.ready) return this.#settle(answer)
        this.#isReady = true
        resolve()
        this.#next()
      })
      const fail = (error: Error) => {
        if (this.#ended) return
        if (this.#isReady) this.#restart(error.message)
        else reject(error)
      }
      worker.on('error', (error) => fail(error as Error))
      worker.on('exit', () => fail(new Error('The database has ended.')))
    })
  }

  #next() {
    if (!this.#isReady || this.#running) return
    const task = this.#waiting.next()
    if (task) this.#begin(task)
  }

  #begin(task: Task) {
    this.#running = task
    this.#began = performance.now()
    this.#timer = setInterval(() => {
      const time = performance.now() - this.#began
      const isTooLong = time > (task.limit ?? this.timeLimit)
      if (!isTooLong && !(time > patience && isUnwanted(task))) return
      const reason = isTooLong ? tooLong : 'Nobody waits for the statement any more.'
      // While this thread was busy, the answer may have come.
      setImmediate(() => this.#running === task && this.#restart(reason))
    }, 250)
    this.#worker.postMessage(task.message)
  }

  #settle({ results = [], error, isSpent }: Answer) {
    clearInterval(this.#timer)
    const task = this.#running
    this.#running = undefined
    if (task) this.#waiting.note(task, performance.now() - this.#began)
    if (error) task?.reject(new DatabaseError(error.message, error.code, error.statement))
    else task?.resolve(results)
    if (isSpent) this.#restart('It had taken too much memory.')
    else if (error?.silent) this.#begin(probe)
    else this.#next()
  }

  /** Gives up the running statement; the others wait for the new thread. What was committed is kept. */
  #restart(reason: string) {
    console.error(`The database starts again: ${reason}`)
    this.#isReady = false
    this.#worker.removeAllListeners()
    this.#worker.terminate().then(() => this.#startAgain())
    this.#settle({ error: { message: reason, statement: 0 } })
  }

  /** On a full disk it can't; once there is room, it goes on by itself. */
  async #startAgain() {
    for (let tries = 0; !this.#ended; tries++) {
      try {
        return await this.#start()
      } catch (error) {
        // Whoever needs one without records makes another, quicker than this one may ever mend.
        if (this.options.isPassing) return this.#end(error as Error)
        if (!tries) console.error(`The database can't start, and tries until it can: ${error}`)
        for (const { reject } of this.#waiting.takeAll()) reject(away)
        await wait(pause, undefined, { ref: false })
      }
    }
  }

  #end(error: Error) {
    this.#ended = error
    clearInterval(this.#timer)
    for (const { reject } of [...(this.#running ? [this.#running] : []), ...this.#waiting.takeAll()])
      reject(error)
    this.#running = undefined
  }
}
