import { createHash } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import pg from 'pg'
import Queue from '../turns/Queue'
import {
  currentRequester,
  RequestAbandoned,
  type Requester,
  runFor,
  runUncanceled,
} from '../turns/requesters'
import Calculator from './Calculator'
import type Database from './Database'
import {
  changeKeywords,
  DatabaseError,
  estimateEffort,
  isReadOnly,
  maxReadTime,
  noDataFound,
  type Row,
  type Statement,
  scratchDatabaseLimits,
  timeoutMessage,
  trivialEffort,
  unknownOutcomeFault,
  unreachableFault,
} from './Database'
import { stampsQuery } from './stamps'

/** How long to wait for a server that is unavailable, in milliseconds. Most are back within seconds. */
const outageTimeout = 5000
/** The settings of every connection. Just-in-time compilation would take longer than most statements. */
const settings = `SET timezone = 'UTC'; SET jit = off; SET idle_in_transaction_session_timeout = 60000`

/** The maximum length of a statement that gets a name. */
const maxNamedLength = 20_000

/** PostgreSQL's codes for a transaction that it rolled back because of a conflict with another one. */
const rollbackCodes = ['40001', '40P01']
/**
 * PostgreSQL's codes for a server that is shutting down, or recovering from a crash that another statement has caused.
 */
const shutdownCodes = ['57P01', '57P02']

/** The statements have had no effect, through no fault of their own, so they can run again. */
class RetryableError extends Error {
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
  busyLimit?: number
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
  #startupLock: pg.PoolClient | undefined
  #maxConnections: number
  #connectionsTimer: NodeJS.Timeout | undefined
  #isUnreachable = false
  #scratchDatabaseQueue = new Queue(1, {
    ...scratchDatabaseLimits,
    extraSlots: scratchDatabaseLimits.maxUsers - 1,
  })
  /** Runs long computations, because the geometry library can't be stopped on a server. */
  #calculator = new Calculator()
  /** How many times each statement has run. */
  #runCounts = new Map<string, number>()
  #stamps: Promise<{ name: string; changes: string }[]> | undefined
  #previousRead: Promise<unknown> = Promise.resolve()

  /** Eight processes with ten connections each stay below the limit of 100 that servers usually have. */
  constructor(url: string, connectionCount = 10) {
    this.#queue = new Queue(connectionCount)
    // The queue has one extra slot, which needs its own connection. Another connection holds the lock at startup, and
    // stops statements later.
    this.#maxConnections = connectionCount + 2
    this.#pool = new pg.Pool({
      connectionString: url,
      max: this.#maxConnections,
      connectionTimeoutMillis: outageTimeout,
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
    const busyLimit = isReadOnly(statement) ? maxReadTime : undefined
    const [rows] = await this.#run({ statements: [statement], busyLimit })
    return rows as T[]
  }

  async compute<T extends Row = Row>(
    text: string,
    parameters: unknown[] = [],
    effort = estimateEffort(parameters),
  ): Promise<T[]> {
    if (effort > trivialEffort) return this.#calculator.compute<T>(this, text, parameters)
    // Don't cancel this even if its visitor has left: some servers crash when the geometry library is stopped.
    const [rows] = await runUncanceled(() => this.#run({ statements: [{ text, parameters }] }))
    return rows as T[]
  }

  transaction(statements: Statement[]): Promise<Row[][]> {
    return this.#run({ statements, transaction: true })
  }

  /** Lends this database itself, because a server can do long work while others read and edit. */
  scratchDatabase<T>(work: (scratchDatabase: Database) => Promise<T>, signal: AbortSignal): Promise<T> {
    return this.#scratchDatabaseQueue.run(() => work(this), { signal })
  }

  async stampOf(tables: string[]): Promise<string> {
    // Requests that arrive while stamps are being read share the next reading, which includes all changes until now.
    this.#stamps ??= this.#previousRead.then(() => {
      this.#stamps = undefined
      const stamps = runFor(undefined, () => this.query<{ name: string; changes: string }>(stampsQuery))
      this.#previousRead = stamps.catch(() => {})
      return stamps
    })
    const counts = new Map((await this.#stamps).map(({ name, changes }) => [name, changes]))
    return tables.map((table) => counts.get(table) ?? 0).join()
  }

  /** Waits until no other process is creating missing tables. `releaseStartupLock` lets the next process continue. */
  async acquireStartupLock(): Promise<void> {
    // Wait for a server that is starting at the same time.
    await this.query('SELECT 1')
    this.#startupLock = await this.#connect(0)
    await this.#startupLock.query(`SELECT pg_advisory_lock(hashtext('services'))`)
  }

  async releaseStartupLock(): Promise<void> {
    this.#startupLock?.release(true)
    this.#startupLock = undefined
  }

  async close(): Promise<void> {
    await this.releaseStartupLock()
    const ended = Promise.all([this.#pool.end(), this.#calculator.close()])
    // Don't wait for an endless statement.
    await Promise.race([ended, wait(5000, undefined, { ref: false })])
  }

  #run(task: Task): Promise<Row[][]> {
    const { statements, transaction } = task
    const isNeeded = transaction || !statements.every(isReadOnly)
    return this.#queue.run(() => this.#runWithRetries(task, isNeeded ? undefined : currentRequester()), {
      kind: statements[0].text,
      isNeeded,
    })
  }

  async #runWithRetries(task: Task, requester: Requester | undefined): Promise<Row[][]> {
    const deadline = Date.now() + outageTimeout
    for (;;) {
      try {
        return await this.#attempt(task, requester)
      } catch (error) {
        if (!(error instanceof RetryableError)) throw error
        if (Date.now() > deadline) {
          // All requests that wait behind this one would only get the same error later.
          if (error.failure === unreachableFault) this.#queue.rejectAll(unreachableFault)
          throw error.failure
        }
        // A random wait keeps two conflicting transactions from colliding again.
        await wait(50 + Math.random() * 200)
      }
    }
  }

  async #attempt(task: Task, requester: Requester | undefined): Promise<Row[][]> {
    const { statements, transaction, limit = this.timeLimit, busyLimit = limit } = task
    const client = await this.#connect(limit).catch((error) => {
      throw error === unreachableFault ? new RetryableError(unreachableFault) : error
    })
    const startedAt = performance.now()
    let stopping: Promise<unknown> | undefined
    const timer = setInterval(() => {
      const isLate = this.#queue.hasWaiting && performance.now() - startedAt > busyLimit
      if (isLate || requester?.isGone) stopping ??= this.#stop(client)
    }, 100)
    const results: Row[][] = []
    let isLost = false
    let isEnding = false
    try {
      if (transaction) await client.query('BEGIN')
      for (const statement of statements) {
        const rows = await this.#send(client, statement, limit)
        if (rows.length < (statement.required ?? 0))
          throw new DatabaseError('There is no such record.', noDataFound, results.length)
        results.push(rows)
      }
      isEnding = true
      if (transaction) await client.query('COMMIT')
      return results
    } catch (error) {
      const { code = '', message, severity, routine } = error as pg.DatabaseError
      isLost = severity === 'FATAL' || !(error instanceof pg.DatabaseError || error instanceof DatabaseError)
      if (isLost) {
        const changedNothing = transaction ? !isEnding : !changeKeywords.test(statements[0].text)
        if (changedNothing && shutdownCodes.includes(code)) throw new RetryableError(unreachableFault)
        throw changedNothing ? unreachableFault : unknownOutcomeFault
      }
      if (routine === 'RevalidateCachedQuery') {
        // The table's columns have changed since this connection first read from it.
        isLost = true
        throw new RetryableError(new DatabaseError(message, code, results.length))
      }
      if (transaction) await client.query('ROLLBACK').catch(() => (isLost = true))
      if (stopping && requester?.isGone) throw new RequestAbandoned()
      if (code === '57014') throw new DatabaseError(timeoutMessage, undefined, results.length)
      const failure = new DatabaseError(message, code || undefined, results.length)
      throw rollbackCodes.includes(code) ? new RetryableError(failure) : failure
    } finally {
      clearInterval(timer)
      // Wait for the request to stop the statement. Otherwise, it could stop the next one on this connection.
      await stopping
      client.release(isLost)
    }
  }

  async #send(client: pg.PoolClient, { text, parameters, data }: Statement, limit: number): Promise<Row[]> {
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
      query_timeout: limit + outageTimeout,
    }
    return (await client.query(query as pg.QueryConfig)).rows
  }

  /** A name for statements that run often. The server only parses them once, which takes longer than most responses. */
  #nameOf(text: string): string | undefined {
    if (changeKeywords.test(text) || text.length > maxNamedLength) return
    const runCount = (this.#runCounts.get(text) ?? 0) + 1
    if (this.#runCounts.size > 2000) this.#runCounts.clear()
    this.#runCounts.set(text, runCount)
    if (runCount > 4) return createHash('sha1').update(text).digest('hex')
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
      this.#isUnreachable = false
      return client
    } catch (error) {
      client?.release(true)
      if (this.#pool.ending) throw new Error('The database is closed.')
      const { code, message } = error as pg.DatabaseError
      if (code === '53300' && this.#pool.totalCount) {
        this.#limitConnections()
        return this.#connect(limit)
      }
      if (!this.#isUnreachable) console.error(`The database can't be reached: ${message || code}`)
      this.#isUnreachable = true
      throw unreachableFault
    }
  }

  /** The server has no more connections, so use only the open ones for a minute. */
  #limitConnections() {
    const { options, totalCount } = this.#pool
    options.max = totalCount
    clearTimeout(this.#connectionsTimer)
    this.#connectionsTimer = setTimeout(() => (options.max = this.#maxConnections), 60_000).unref()
  }

  #stop(client: pg.PoolClient): Promise<unknown> {
    const { processID } = client as unknown as { processID: number }
    return this.#pool.query('SELECT pg_cancel_backend($1)', [processID]).catch(() => {})
  }
}
