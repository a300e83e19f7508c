import type Database from '../database/Database'
import Thread from '../thread/Thread'
import type { Handlers } from './handlers'

/** Compares thousands of locations with each other, in its own thread because that may take minutes. */
export default class AnalysisThread extends Thread {
  static #instances = new WeakMap<Database, AnalysisThread>()

  /** The instance for a database, shared by all tools. */
  static of(database: Database): AnalysisThread {
    const thread = AnalysisThread.#instances.get(database) ?? new AnalysisThread()
    AnalysisThread.#instances.set(database, thread)
    return thread
  }

  private constructor() {
    super('analysis', new URL('./handlers.ts', import.meta.url), {
      maxMemory: 1500,
      taskTimeout: 120_000,
      idleTimeout: 60_000,
    })
  }

  /** Runs one of the functions in `handlers.ts` in the thread. `signal` cancels it. */
  run<Name extends keyof Handlers>(
    signal: AbortSignal,
    name: Name,
    ...parameters: Parameters<Handlers[Name]>
  ): Promise<ReturnType<Handlers[Name]>> {
    return this.call([name], parameters, { signal })
  }
}
