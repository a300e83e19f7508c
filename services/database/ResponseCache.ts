import { createHash } from 'node:crypto'
import { currentRequester, RequestAbandoned, type Requester, runFor } from '../turns/requesters'
import type Database from './Database'

interface PendingResponse<T> {
  response: Promise<T>
  requesters: (Requester | undefined)[]
}

/** Caches responses until one of the records that they were made from changes. */
export default class ResponseCache<T extends string | Uint8Array> {
  /** In order of use, the most recent one last. */
  #cache = new Map<string, T>()
  #pending = new Map<string, PendingResponse<T>>()
  #size = 0

  constructor(
    private database: Database,
    /** The size limit for all responses together, in bytes. */
    private maxSize: number,
  ) {}

  /** `request` has to contain everything that the response depends on, except for the records of the tables. */
  async get(request: string, tables: string[], createResponse: () => Promise<T>): Promise<T> {
    // Don't cache what depends on the clock. The pattern doesn't start with `\b`, because in JSON, a line break before
    // the name ends in the letter "n".
    if (/current_(date|timestamp)\b/i.test(request)) return createResponse()
    const stamp = await this.database.stampOf(tables)
    const key = createHash('sha1').update(`${stamp} ${request}`).digest('base64')
    const cached = this.#cache.get(key)
    if (cached === undefined) return this.#makeOnce(key, createResponse)
    this.#cache.delete(key)
    this.#cache.set(key, cached)
    return cached
  }

  /** Requests for a response that is already being made share it. The work continues as long as one of them waits. */
  async #makeOnce(key: string, createResponse: () => Promise<T>): Promise<T> {
    const current = currentRequester()
    let pending = this.#pending.get(key)
    if (pending) pending.requesters.push(current)
    else {
      const requesters = [current]
      const combined: Requester = {
        visitor: current?.visitor,
        get isGone() {
          return requesters.every((requester) => requester?.isGone)
        },
      }
      pending = { requesters, response: runFor(combined, createResponse) }
      this.#pending.set(key, pending)
      pending.response.then(
        (response) => this.#store(key, response),
        () => this.#pending.delete(key),
      )
    }
    return pending.response.catch((error) => {
      // The work may have been abandoned just before this request joined.
      if (error instanceof RequestAbandoned && !current?.isGone) return createResponse()
      throw error
    })
  }

  #store(key: string, response: T) {
    this.#pending.delete(key)
    this.#cache.set(key, response)
    this.#size += response.length
    for (const [oldest, { length }] of this.#cache) {
      if (this.#size <= this.maxSize) return
      this.#cache.delete(oldest)
      this.#size -= length
    }
  }
}
