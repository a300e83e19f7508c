import { createHash } from 'node:crypto'
import { currentRequester, RequestAbandoned, type Requester, runFor } from '../turns/requesters'
import type Database from './Database'

interface Making<Answer> {
  answer: Promise<Answer>
  requesters: (Requester | undefined)[]
}

/** Caches responses until one of the records that they were made from changes. */
export default class AnswerCache<Answer extends string | Uint8Array> {
  /** In order of use, the most recent one last. */
  #kept = new Map<string, Answer>()
  #making = new Map<string, Making<Answer>>()
  #size = 0

  constructor(
    private database: Database,
    /** The size limit for all responses together, in bytes. */
    private most: number,
  ) {}

  /** `question` has to contain everything that the response depends on, except for the records of the tables. */
  async get(question: string, tables: string[], make: () => Promise<Answer>): Promise<Answer> {
    // Don't cache what depends on the clock. The pattern doesn't start with `\b`, because in JSON, a line break before
    // the name ends in the letter "n".
    if (/current_(date|timestamp)\b/i.test(question)) return make()
    const stamp = await this.database.stampOf(tables)
    const key = createHash('sha1').update(`${stamp} ${question}`).digest('base64')
    const kept = this.#kept.get(key)
    if (kept === undefined) return this.#shared(key, make)
    this.#kept.delete(key)
    this.#kept.set(key, kept)
    return kept
  }

  /** Requests for a response that is already being made share it. The work continues as long as one of them waits. */
  async #shared(key: string, make: () => Promise<Answer>): Promise<Answer> {
    const own = currentRequester()
    let making = this.#making.get(key)
    if (making) making.requesters.push(own)
    else {
      const requesters = [own]
      const all: Requester = {
        visitor: own?.visitor,
        get isGone() {
          return requesters.every((requester) => requester?.isGone)
        },
      }
      making = { requesters, answer: runFor(all, make) }
      this.#making.set(key, making)
      making.answer.then(
        (answer) => this.#keep(key, answer),
        () => this.#making.delete(key),
      )
    }
    return making.answer.catch((error) => {
      // The work may have been abandoned just before this request joined.
      if (error instanceof RequestAbandoned && !own?.isGone) return make()
      throw error
    })
  }

  #keep(key: string, answer: Answer) {
    this.#making.delete(key)
    this.#kept.set(key, answer)
    this.#size += answer.length
    for (const [oldest, { length }] of this.#kept) {
      if (this.#size <= this.most) return
      this.#kept.delete(oldest)
      this.#size -= length
    }
  }
}
