import { Worker } from 'node:worker_threads'

export type Row = Record<string, unknown>

interface Answer {
  id: number
  rows?: Row[]
  error?: string
  ready?: boolean
  progress?: string
}

/**
 * PostgreSQL with PostGIS inside a worker thread: one connection, so statements run one after the other
 * while the server goes on answering what needs no data.
 */
export default class Database {
  #worker: Worker
  #waiting = new Map<number, { resolve: (rows: Row[]) => void; reject: (error: Error) => void }>()
  #last = 0
  readonly ready: Promise<void>

  constructor(folder: string | null, onProgress: (text: string) => void = () => {}) {
    this.#worker = new Worker(new URL('./worker.mjs', import.meta.url), { workerData: { folder } })
    this.ready = new Promise((resolve, reject) => {
      this.#worker.on('message', (answer: Answer) => {
        if (answer.progress) return onProgress(answer.progress)
        if (answer.ready) return resolve()
        const waiting = this.#waiting.get(answer.id)
        this.#waiting.delete(answer.id)
        if (answer.error != null) waiting?.reject(new Error(answer.error))
        else waiting?.resolve(answer.rows ?? [])
      })
      this.#worker.on('error', (error) => {
        reject(error)
        for (const { reject: fail } of this.#waiting.values()) fail(error as Error)
        this.#waiting.clear()
      })
    })
  }

  /** One statement with its parameters ($1, $2, ...); values never go into the text. */
  query<T extends Row = Row>(text: string, parameters: unknown[] = []): Promise<T[]> {
    return this.#send({ statements: [{ text, parameters }] }) as Promise<T[]>
  }

  /** Several statements that all happen or none; answers the last one's rows. */
  transaction(statements: { text: string; parameters?: unknown[] }[]): Promise<Row[]> {
    return this.#send({ statements, transaction: true })
  }

  async close(): Promise<void> {
    await this.#send({ close: true }).catch(() => {})
    await this.#worker.terminate()
  }

  #send(message: object): Promise<Row[]> {
    const id = ++this.#last
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject })
      this.#worker.postMessage({ id, ...message })
    })
  }
}
