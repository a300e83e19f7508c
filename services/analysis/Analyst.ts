import type Database from '../database/Database'
import Thread from '../thread/Thread'
import type { Answers } from './answers'

/** Compares thousands of places with each other, in a thread of its own: that may take minutes. */
export default class Analyst extends Thread {
  static #known = new WeakMap<Database, Analyst>()

  /** All tools on one database share it. */
  static of(database: Database): Analyst {
    const known = Analyst.#known.get(database) ?? new Analyst()
    Analyst.#known.set(database, known)
    return known
  }

  private constructor() {
    super('analysis', new URL('./answers.ts', import.meta.url), {
      memory: 1500,
      limit: 120_000,
      patience: 60_000,
    })
  }

  /** With the signal nobody wants the answer any more. */
  ask<Name extends keyof Answers>(
    signal: AbortSignal,
    name: Name,
    ...parameters: Parameters<Answers[Name]>
  ): Promise<ReturnType<Answers[Name]>> {
    return this.call([name], parameters, { signal })
  }
}
