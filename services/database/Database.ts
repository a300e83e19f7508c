import { Worker } from 'node:worker_threads'

export type Row = Record<string, unknown>

export interface Statement {
  text: string
  parameters?: unknown[]
  /** What `COPY ... FROM '/dev/blob'` reads. */
  data?: string
  /** A statement that must give a row; with none, it fails. */
  required?: boolean
}

interface Answer {
  id: number
  results?: Row[][]
  error?: { message: string; code?: string; statement: number }
  ready?: boolean
}

/** What the database said of a statement that failed. */
export class DatabaseError extends Error {
  constructor(
    message: string,
    /** PostgreSQL's five characters. */
    readonly code: string | undefined,
    /** Which one of a transaction's statements it was. */
    readonly statement: number,
  ) {
    super(message)
  }
}

/**
 * PostgreSQL with PostGIS inside a worker thread: one connection, so statements run one after the other
 * while the server goes on answering what needs no data.
 */
export default class Database {
  #worker: Worker
  #waiting = new Map<number, { resolve: (results: Row[][]) => void; reject: (error: Error) => void }>()
  #last = 0
  #ended: Error | undefined
  readonly ready: Promise<void>

  constructor(folder: string) {
    this.#worker = new Worker(new URL('./worker.mjs', import.meta.url), { workerData: { folder } })
    this.ready = new Promise((resolve, reject) => {
      const end = (error: Error) => {
        this.#ended = error
        reject(error)
        for (const { reject: fail } of this.#waiting.values()) fail(error)
        this.#waiting.clear()
      }
      this.#worker.on('message', (answer: Answer) => {
        if (answer.ready) return resolve()
        const waiting = this.#waiting.get(answer.id)
        this.#waiting.delete(answer.id)
        const { error } = answer
        if (error) waiting?.reject(new DatabaseError(error.message, error.code, error.statement))
        else waiting?.resolve(answer.results ?? [])
      })
      this.#worker.on('error', (error) => end(error as Error))
      this.#worker.on('exit', () => end(new Error('The database has ended.')))
    })
    // Whoever awaits it hears of a failure; one that nobody awaits must not end the process.
    this.ready.catch(() => {})
  }

  /** One statement with its parameters ($1, $2, ...); values never go into the text. */
  async query<T extends Row = Row>(text: string, parameters: unknown[] = []): Promise<T[]> {
    const [rows] = await this.#send({ statements: [{ text, parameters }] })
    return rows as T[]
  }

  /** Several statements that all happen or none; answers the rows of each. */
  transaction(statements: Statement[]): Promise<Row[][]> {
    return this.#send({ statements, transaction: true })
  }

  async close(): Promise<void> {
    await this.#send({ close: true }).catch(() => {})
    await this.#worker.terminate()
  }

  #send(message: object): Promise<Row[][]> {
    if (this.#ended) return Promise.reject(this.#ended)
    const id = ++this.#last
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject })
      this.#worker.postMessage({ id, ...message })
    })
  }
}
