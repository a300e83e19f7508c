import { createHash } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import pg from 'pg'
import Queue from '../turns/Queue'
import {
  currentRequester,
  RequestAbandoned,
  type Requester,
  runFor,
  runUncancelled,
} from '../turns/requesters'
import Calculator from './Calculator'
import type Database from './Database'
import {
  changes,
  DatabaseError,
  effortOf,
  isReading,
  longestReading,
  missing,
  outcomeUnknown,
  type Row,
  type Statement,
  slightEffort,
  tooLong,
  unreachable,
  workshops,
} from './Database'
import { readStamps } from './stamps'

/** How long to wait for a server that is unavailable, in milliseconds. Most are back within seconds. */
const patience = 5000
/** The settings of every connection. Compiling a statement would take longer than most of ours run. */
const settings = `SET timezone = 'UTC'; SET jit = off; SET idle_in_transaction_session_timeout = 60000`

/** The maximum length of a statement that gets a name. */
const longestText = 20_000

/** PostgreSQL's codes for a transaction that it rolled back because of a conflict with another one. */
const takenBack = ['40001', '40P01']
/**
 * PostgreSQL's codes for a server that is shutting down, or recovering from a crash that another statement has caused.
 */
const ended = ['57P01', '57P02']

/** The statements have had no effect, through no fault of their own, so they can run again. */
class Undone extends Error {
  constructor(readonly failure: Error) {
    super(failure.message)
  }
}

interface Task {
  statements: Statement[]
  transaction?: boolean
  /** The time limit in milliseconds, if it isn't the usual one. */
  limit?: number
  /** Milliseconds after which the statement is stopped if others are waiting. */
  courtesy?: number
}

/** Returns whole numbers and dates in the same form as the embedded database. */
const parsers: Record<number, (text: string) => unknown> = {
  [pg.types.builtins.INT8]: Number,
  [pg.types.builtins.DATE]: (text) => new Date(text),
  [pg.types.builtins.TIMESTAMP]: (text) => new Date(`${text}Z`),
}
const types = {
  getTypeParser: (type: number) => parsers[type] ?? pg.types.getTypeParser(type),
} as pg.CustomTypesConfig
pg.defaults.parseInputDatesAsUTC = true

/** A `COPY` statement that sends its data when the server asks for it. */
class Copy extends pg.Query {
  constructor(
    text: string,
    private data: string,
    done: (error?: Error) => void,
  ) {
    super(text, done)
  }

  handleCopyInResponse(connection: { sendCopyFromChunk(data: Buffer): void; endCopyFrom(): void }) {
    connection.sendCopyFromChunk(Buffer.from(this.data))
    connection.endCopyFrom()
  }
}

/** A PostgreSQL server with PostGIS, shared by any number of processes. */
export default class ServerDatabase implements Database {
  timeLimit = 30_000
  computingLimit = 15_000
  #pool: pg.Pool
  /** The time limit last set for each connection. */
  #limits = new WeakMap<pg.PoolClient, number>()
  #queue: Queue
  #lock: pg.PoolClient | undefined
  #most: number
  #making: NodeJS.Timeout | undefined
  #isAway = false
  #workshops = new Queue(1, { ...workshops, spare: workshops.people - 1 })
  /** Runs long computations, because the geometry library can't be stopped on a server. */
  #calculator = new Calculator()
  /** How many times each statement has run. */
  #asked = new Map<string, number>()
  #stamps: Promise<{ name: string; changes: string }[]> | undefined
  #reading: Promise<unknown> = Promise.resolve()

  /** Eight processes with ten connections each stay below the limit of 100 that servers usually have. */
  constructor(url: string, connections = 10) {
    this.#queue = new Queue(connections)
    // The queue has one extra place, which needs its own connection. Another connection holds the lock at startup, and
    // stops statements later.
    this.#most = connections + 2
    this.#pool = new pg.Pool({
      connectionString: url,
      max: this.#most,
      connectionTimeoutMillis: patience,
      idleTimeoutMillis: 60_000,
      // Closing a connection also frees everything that the server has stored for it.
      maxLifetimeSeconds: 3600,
      keepAlive: true,
      types,
    })
    // A lost connection is replaced when it is needed.
    this.#pool.on('error', () => {})
    this.#pool.on('connect', (client) => client.on('error', () => {}))
  }

  async query<T extends Row = Row>(text: string, parameters: unknown[] = []): Promise<T[]> {
    const statement = { text, parameters }
    const courtesy = isReading(statement) ? longestReading : undefined
    const [rows] = await this.#run({ statements: [statement], courtesy })
    return rows as T[]
  }

  async compute<T extends Row = Row>(
    text: string,
    parameters: unknown[] = [],
    effort = effortOf(parameters),
  ): Promise<T[]> {
    if (effort > slightEffort) return this.#calculator.compute<T>(this, text, parameters)
    // Don't cancel this even if its visitor has left: some servers crash when the geometry library is stopped.
    const [rows] = await runUncancelled(() => this.#run({ statements: [{ text, parameters }] }))
    return rows as T[]
  }

  transaction(statements: Statement[]): Promise<Row[][]> {
    return this.#run({ statements, transaction: true })
  }

  /** Lends this database itself, because a server can do long work while others read and edit. */
  workshop<T>(work: (workshop: Database) => Promise<T>, signal: AbortSignal): Promise<T> {
    return this.#workshops.run(() => work(this), { signal })
  }

  async stampOf(tables: string[]): Promise<string> {
    // Requests that arrive while stamps are being read share the next reading, which includes all changes until now.
    this.#stamps ??= this.#reading.then(() => {
      this.#stamps = undefined
      const stamps = runFor(undefined, () => this.query<{ name: string; changes: string }>(readStamps))
      this.#reading = stamps.catch(() => {})
      return stamps
    })
    const counts = new Map((await this.#stamps).map(({ name, changes }) => [name, changes]))
    return tables.map((table) => counts.get(table) ?? 0).join()
  }

  /** Waits until no other process is creating missing tables. `started` lets the next process continue. */
  async lock(): Promise<void> {
    // Wait for a server that is starting at the same time.
    await this.query('SELECT 1')
    this.#lock = await this.#connect(0)
    await this.#lock.query(`SELECT pg_advisory_lock(hashtext('services'))`)
  }

  async started(): Promise<void> {
    this.#lock?.release(true)
    this.#lock = undefined
  }

  async close(): Promise<void> {
    await this.started()
    const ended = Promise.all([this.#pool.end(), this.#calculator.close()])
    // Don't wait for an endless statement.
    await Promise.race([ended, wait(5000, undefined, { ref: false })])
  }

  #run(task: Task): Promise<Row[][]> {
    const { statements, transaction } = task
    const isNeeded = transaction || !statements.every(isReading)
    return this.#queue.run(() => this.#carryOut(task, isNeeded ? undefined : currentRequester()), {
      kind: statements[0].text,
      isNeeded,
    })
  }

  async #carryOut(task: Task, requester: Requester | undefined): Promise<Row[][]> {
    const until = Date.now() + patience
    for (;;) {
      try {
        return await this.#attempt(task, requester)
      } catch (error) {
        if (!(error instanceof Undone)) throw error
        if (Date.now() > until) {
          // All requests that wait behind this one would only get the same error later.
          if (error.failure === unreachable) this.#queue.refuseAll(unreachable)
          throw error.failure
        }
        // A random wait keeps two conflicting transactions from colliding again.
        await wait(50 + Math.random() * 200)
      }
    }
  }

  async #attempt(task: Task, requester: Requester | undefined): Promise<Row[][]> {
    const { statements, transaction, limit = this.timeLimit, courtesy = limit } = task
    const client = await this.#connect(limit).catch((error) => {
      throw error === unreachable ? new Undone(unreachable) : error
    })
    const began = performance.now()
    let stopping: Promise<unknown> | undefined
    const watch = setInterval(() => {
      const isLate = this.#queue.isAwaited && performance.now() - began > courtesy
      if (isLate || requester?.isGone) stopping ??= this.#stop(client)
    }, 100)
    const results: Row[][] = []
    let isLost = false
    let isEnding = false
    try {
      if (transaction) await client.query('BEGIN')
      for (const statement of statements) {
        const rows = await this.#ask(client, statement, limit)
        if (rows.length < (statement.required ?? 0))
          throw new DatabaseError('There is no such record.', missing, results.length)
        results.push(rows)
      }
      isEnding = true
      if (transaction) await client.query('COMMIT')
      return results
    } catch (error) {
      const { code = '', message, severity, routine } = error as pg.DatabaseError
      isLost = severity === 'FATAL' || !(error instanceof pg.DatabaseError || error instanceof DatabaseError)
      if (isLost) {
        const leavesNothing = transaction ? !isEnding : !changes.test(statements[0].text)
        if (leavesNothing && ended.includes(code)) throw new Undone(unreachable)
        throw leavesNothing ? unreachable : outcomeUnknown
      }
      if (routine === 'RevalidateCachedQuery') {
        // The table's columns have changed since this connection first read from it.
        isLost = true
        throw new Undone(new DatabaseError(message, code, results.length))
      }
      if (transaction) await client.query('ROLLBACK').catch(() => (isLost = true))
      if (stopping && requester?.isGone) throw new RequestAbandoned()
      if (code === '57014') throw new DatabaseError(tooLong, undefined, results.length)
      const failure = new DatabaseError(message, code || undefined, results.length)
      throw takenBack.includes(code) ? new Undone(failure) : failure
    } finally {
      clearInterval(watch)
      // Wait for the request to stop the statement. Otherwise, it could stop the next one on this connection.
      await stopping
      client.release(isLost)
    }
  }

  async #ask(client: pg.PoolClient, { text, parameters, data }: Statement, limit: number): Promise<Row[]> {
    if (data !== undefined) {
      const source = text.replace("'/dev/blob'", 'STDIN')
      await new Promise<void>((resolve, reject) => {
        client.query(new Copy(source, data, (error) => (error ? reject(error) : resolve())))
      })
      return []
    }
    // A server that has silently disappeared doesn't enforce its own limit.
    const query = {
      name: this.#nameOf(text),
      text,
      values: parameters,
      query_timeout: limit + patience,
    }
    return (await client.query(query as pg.QueryConfig)).rows
  }

  /** A name for statements that run often. The server only parses them once, which takes longer than most responses. */
  #nameOf(text: string): string | undefined {
    if (changes.test(text) || text.length > longestText) return
    const times = (this.#asked.get(text) ?? 0) + 1
    if (this.#asked.size > 2000) this.#asked.clear()
    this.#asked.set(text, times)
    if (times > 4) return createHash('sha1').update(text).digest('hex')
  }

  /** Gets a connection and sets the time limit for its statements, in milliseconds. 0 means none. */
  async #connect(limit: number): Promise<pg.PoolClient> {
    let client: pg.PoolClient | undefined
    try {
      client = await this.#pool.connect()
      if (this.#limits.get(client) !== limit) {
        await client.query(`${settings}; SET statement_timeout = ${limit}`)
        this.#limits.set(client, limit)
      }
      this.#isAway = false
      return client
    } catch (error) {
      client?.release(true)
      if (this.#pool.ending) throw new Error('The database is closed.')
      const { code, message } = error as pg.DatabaseError
      if (code === '53300' && this.#pool.totalCount) {
        this.#makeDo()
        return this.#connect(limit)
      }
      if (!this.#isAway) console.error(`The database can't be reached: ${message || code}`)
      this.#isAway = true
      throw unreachable
    }
  }

  /** The server has no more connections, so use only the open ones for a minute. */
  #makeDo() {
    const { options, totalCount } = this.#pool
    options.max = totalCount
    clearTimeout(this.#making)
    this.#making = setTimeout(() => (options.max = this.#most), 60_000).unref()
  }

  #stop(client: pg.PoolClient): Promise<unknown> {
    const { processID } = client as unknown as { processID: number }
    return this.#pool.query('SELECT pg_cancel_backend($1)', [processID]).catch(() => {})
  }
}
