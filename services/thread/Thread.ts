import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import ServiceFault, { takesTooLong } from '../ServiceFault'
import Queue from '../turns/Queue'
import { currentRequester, RequestAbandoned, type Requester, runFor } from '../turns/requesters'
import tell, { faultFrom, type Told } from './tell'

/** Functions of the main thread that a worker can call while it works on a question. */
// biome-ignore lint/suspicious/noExplicitAny: each function knows its own arguments
export type Help = Record<string, (...parameters: any[]) => unknown>

interface Question {
  message: { question: number; path: string[]; parameters: unknown[] }
  requester: Requester
  help: Help
  signal?: AbortSignal
  watch?: NodeJS.Timeout
  /** When the worker last started computing. Waiting for help doesn't count. */
  began: number
  helpers: number
  resolve(result: never): void
  reject(error: Error): void
}

interface Options {
  /** How many questions are answered at the same time. Threads start when they are needed. */
  threads?: number
  /** Megabytes for the objects of each thread. A low limit frees memory sooner, but exceeding it ends the thread. */
  memory?: number
  /** Milliseconds per answer. A thread that takes longer is ended, and much sooner if nobody is waiting anymore. */
  limit?: number
  /** Milliseconds without a question after which the threads end, and free everything that they have loaded. */
  patience?: number
}

interface Asked {
  question: number
  id: number
  name: string
  parameters: unknown[]
}

const closed = new ServiceFault(503, 'The services are shutting down.')

/**
 * Runs long computations in one or more separate threads. They don't hold up the server, and don't have to wait for the
 * database, whose only connection may be busy with a map.
 */
export default class Thread {
  #free: Worker[] = []
  #busy = new Map<Worker, Question>()
  #queue: Queue
  #isClosed = false
  #resting: NodeJS.Timeout | undefined
  #count = 0
  #loaded: Promise<unknown> | undefined
  #most: number

  /** The module's default export contains the functions to call. `what` is the name of the thread in the log. */
  constructor(
    private what: string,
    private module: URL,
    private options: Options = {},
  ) {
    this.#most = options.threads ?? 1
    this.#queue = new Queue(this.#most, { spare: 1 })
  }

  /** Loads the module in advance. Questions that arrive in the meantime wait for it. */
  start() {
    if (this.#free.length || this.#busy.size) return
    const worker = this.#create()
    this.#free.push(worker)
    this.#loaded = Promise.race([once(worker, 'message'), once(worker, 'exit')]).catch(() => {})
  }

  /** Calls the function with this path in the module's default export. Abort the signal if nobody needs the answer. */
  protected async call<Result>(
    path: string[],
    parameters: unknown[],
    { help = {}, signal }: { help?: Help; signal?: AbortSignal } = {},
  ): Promise<Result> {
    // Wait for `start`. Otherwise, its worker would seem busy, and another one would load the same module.
    await this.#loaded
    if (this.#isClosed) throw closed
    const own = currentRequester()
    const requester: Requester = {
      visitor: own?.visitor,
      get isGone() {
        return !!(signal?.aborted || own?.isGone)
      },
    }
    const message = { question: ++this.#count, path, parameters }
    return this.#queue.run(
      () =>
        new Promise((resolve, reject) =>
          this.#begin({ message, requester, help, signal, began: 0, helpers: 0, resolve, reject }),
        ),
      { kind: path.join('.'), requester },
    )
  }

  #begin(question: Question) {
    clearTimeout(this.#resting)
    const worker = this.#free.pop() ?? this.#create()
    this.#busy.set(worker, question)
    this.#watch(worker, question)
    worker.postMessage(question.message)
  }

  #watch(worker: Worker, question: Question) {
    const { limit = 300_000 } = this.options
    const { requester, signal } = question
    question.began = performance.now()
    question.watch = setInterval(() => {
      const time = question.helpers ? 0 : performance.now() - question.began
      const isUnwanted = signal?.aborted || (time > limit / 6 && requester.isGone)
      if (time <= limit && !isUnwanted) return
      // The answer may have arrived while this thread was busy.
      setImmediate(() => {
        if (this.#busy.get(worker) !== question) return
        this.#release(worker)?.reject(isUnwanted ? new RequestAbandoned() : takesTooLong())
        worker.terminate()
      })
    }, 1000)
  }

  /** Runs a function that a worker needs for its question. */
  async #help(worker: Worker, { question: number, id, name, parameters }: Asked) {
    const question = this.#busy.get(worker)
    // Ignore what is still running for a question that has failed.
    if (question?.message.question !== number) return
    question.helpers++
    const told = await runFor(question.requester, () => tell(() => question.help[name](...parameters)))
    question.helpers--
    question.began = performance.now()
    worker.postMessage({ told, id })
  }

  /** Marks a worker as no longer busy, and returns its question. */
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
      stderr: true,
      resourceLimits: memory ? { maxOldGenerationSizeMb: memory, maxYoungGenerationSizeMb: 16 } : undefined,
    })
    // Show the output of the threads with that of this process.
    worker.stderr.on('data', (text) => console.error(String(text).trimEnd()))
    worker.on('message', (message: Told | { asked: Asked } | { isLoaded: true }) => {
      if ('isLoaded' in message) return
      if ('asked' in message) return this.#help(worker, message.asked)
      const question = this.#release(worker)
      // The question was given up at the same moment.
      if (!question) return
      // An additional worker that was started while the others were busy isn't needed anymore.
      const isSpare = this.#free.length && this.#free.length + this.#busy.size >= this.#most
      if (isSpare) worker.terminate()
      else this.#free.push(worker)
      if ('result' in message) question.resolve(message.result as never)
      else question.reject(faultFrom(message))
      this.#rest()
    })
    // The next question starts a new worker.
    const end = (error: Error) => {
      this.#free = this.#free.filter((other) => other !== worker)
      this.#release(worker)?.reject(error)
    }
    worker.on('error', (error) => {
      console.error(`The ${this.what} failed:`, error)
      end(error as Error)
    })
    worker.on('exit', () => end(this.#isClosed ? closed : new Error(`The ${this.what} has stopped.`)))
    return worker
  }

  #rest() {
    const { patience } = this.options
    if (!patience || this.#busy.size) return
    this.#resting = setTimeout(() => {
      for (const worker of this.#free.splice(0)) worker.terminate()
    }, patience).unref()
  }

  async close(): Promise<void> {
    this.#isClosed = true
    this.#queue.refuseAll(closed)
    const ended = [...this.#free, ...this.#busy.keys()].map((worker) => worker.terminate())
    // A thread can't be ended in the middle of a library call.
    await Promise.race([Promise.all(ended), wait(3000, undefined, { ref: false })])
  }
}
