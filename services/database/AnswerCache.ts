import { createHash } from 'node:crypto'
import { currentRequester, RequestAbandoned, type Requester, runFor } from '../turns/requesters'
import type Database from './Database'

interface Making<Answer> {
  answer: Promise<Answer>
  requesters: (Requester | undefined)[]
}

/** Answers hold as long as the records that they were made of: until then nobody works them out again. */
export default class AnswerCache<Answer extends string | Uint8Array> {
  /** The one that was asked for last comes last. */
  #kept = new Map<string, Answer>()
  #making = new Map<string, Making<Answer>>()
  #size = 0

  constructor(
    private database: Database,
    /** Of all answers together, in bytes. */
    private most: number,
  ) {}

  /** `question` holds all that the answer depends on but the records of the tables. */
  async get(question: string, tables: string[], make: () => Promise<Answer>): Promise<Answer> {
    // The clock has no stamp. In JSON, a letter may stand before its name: a new line is "\n".
    if (/current_(date|timestamp)\b/i.test(question)) return make()
    const stamp = await this.database.stampOf(tables)
    const key = createHash('sha1').update(`${stamp} ${question}`).digest('base64')
    const kept = this.#kept.get(key)
    if (kept === undefined) return this.#shared(key, make)
    this.#kept.delete(key)
    this.#kept.set(key, kept)
    return kept
  }

  /** Who asks while an answer is on its way gets the same one; it is wanted as long as one of them waits. */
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
      // It may have been given up just before.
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
