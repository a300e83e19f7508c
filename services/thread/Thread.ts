import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { type Asker, currentAsker, Unwanted } from '../database/askers'
import ServiceFault from '../ServiceFault'

interface Question {
  message: { path: string[]; parameters: unknown[] }
  asker?: Asker
  watch?: NodeJS.Timeout
  resolve(result: never): void
  reject(error: Error): void
}

interface Options {
  /** As many questions are answered at once; threads begin when they are needed. */
  threads?: number
  /** Megabytes for the objects of each thread, which tidies up the sooner; one that needs more is ended. */
  memory?: number
  /** Milliseconds for an answer; a thread that takes longer is ended, and much sooner if nobody waits any more. */
  limit?: number
}

const closed = new ServiceFault(503, 'The services are being closed.')
const tooLong = new ServiceFault(503, 'This takes too long to work out. Ask for less at once.')

/**
 * What takes long to work out, in a thread of its own or in several: it neither holds up the server, nor does it
 * wait for the database, whose one connection may be busy with a map.
 */
export default class Thread {
  #free: Worker[] = []
  #busy = new Map<Worker, Question>()
  #waiting: Question[] = []
  #isClosed = false

  /** The default export of the module answers; `what` names the thread to those who read the log. */
  constructor(
    private what: string,
    private module: URL,
    private options: Options = {},
  ) {}

  /** Whoever asks before the module is loaded waits for it. */
  start() {
    if (!this.#free.length && !this.#busy.size) this.#free.push(this.#create())
  }

  /** Calls the function of that path within the module's default export. */
  protected call<Result>(path: string[], parameters: unknown[]): Promise<Result> {
    if (this.#isClosed) return Promise.reject(closed)
    return new Promise((resolve, reject) => {
      this.#waiting.push({ message: { path, parameters }, asker: currentAsker(), resolve, reject })
      this.#next()
    })
  }

  #next() {
    const { threads = 1 } = this.options
    while (this.#waiting.length && (this.#free.length || this.#busy.size < threads)) {
      const question = this.#waiting.shift()!
      if (question.asker?.isGone) question.reject(new Unwanted())
      else {
        const worker = this.#free.pop() ?? this.#create()
        this.#busy.set(worker, question)
        this.#watch(worker, question)
        worker.postMessage(question.message)
      }
    }
  }

  #watch(worker: Worker, question: Question) {
    const { limit = 300_000 } = this.options
    const began = performance.now()
    question.watch = setInterval(() => {
      const time = performance.now() - began
      const isUnwanted = time > limit / 6 && question.asker?.isGone
      if (time <= limit && !isUnwanted) return
      // While this thread was busy, the answer may have come.
      setImmediate(() => {
        if (this.#busy.get(worker) !== question) return
        this.#release(worker)?.reject(isUnwanted ? new Unwanted() : tooLong)
        worker.terminate()
        this.#next()
      })
    }, 1000)
  }

  /** Answers what the thread was busy with. */
  #release(worker: Worker): Question | undefined {
    const question = this.#busy.get(worker)
    clearInterval(question?.watch)
    this.#busy.delete(worker)
    return question
  }

  #create(): Worker {
    const { memory } = this.options
    const worker = new Worker(new URL('./worker.mjs', import.meta.url), {
      workerData: this.module.href,
      resourceLimits: memory ? { maxOldGenerationSizeMb: memory, maxYoungGenerationSizeMb: 16 } : undefined,
    })
    worker.on('message', ({ result, error }) => {
      const question = this.#release(worker)
      // It was given up at the same moment.
      if (!question) return
      this.#free.push(worker)
      if (error) question.reject(error)
      else question.resolve(result as never)
      this.#next()
    })
    // The next question starts another one.
    const end = (error: Error) => {
      this.#free = this.#free.filter((other) => other !== worker)
      this.#release(worker)?.reject(error)
      if (!this.#isClosed) this.#next()
    }
    worker.on('error', (error) => {
      console.error(`The ${this.what} failed:`, error)
      end(error as Error)
    })
    worker.on('exit', () => end(this.#isClosed ? closed : new Error(`The ${this.what} has ended.`)))
    return worker
  }

  async close(): Promise<void> {
    this.#isClosed = true
    for (const { reject } of this.#waiting.splice(0)) reject(closed)
    const ended = [...this.#free, ...this.#busy.keys()].map((worker) => worker.terminate())
    // One that is within a library's call ends only after it.
    await Promise.race([Promise.all(ended), wait(3000, undefined, { ref: false })])
  }
}
