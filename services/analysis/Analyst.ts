import type Database from '../database/Database'
import Thread from '../thread/Thread'
import type { Answers } from './answers'

/** Compares thousands of places with each other, in its own thread because that may take minutes. */
export default class Analyst extends Thread {
  static #known = new WeakMap<Database, Analyst>()

  /** The instance for a database, shared by all tools. */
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

  /** Runs one of the functions in `answers.ts` in the thread. `signal` cancels it. */
  ask<Name extends keyof Answers>(
    signal: AbortSignal,
    name: Name,
    ...parameters: Parameters<Answers[Name]>
  ): Promise<ReturnType<Answers[Name]>> {
    return this.call([name], parameters, { signal })
  }
}
