import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import ServiceFault, { takesTooLong } from '../ServiceFault'
import Queue from '../turns/Queue'
import { currentRequester, RequestAbandoned, type Requester, runFor } from '../turns/requesters'
import tell, { faultFrom, type Told } from './tell'

/** What a thread may have done here while it works out its answer. */
// biome-ignore lint/suspicious/noExplicitAny: each function knows what it is asked with.
export type Help = Record<string, (...parameters: any[]) => unknown>

interface Question {
  message: { question: number; path: string[]; parameters: unknown[] }
  requester: Requester
  help: Help
  signal?: AbortSignal
  watch?: NodeJS.Timeout
  /** When it last had to do without help; nothing while somebody helps. */
  began: number
  helpers: number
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
  /** Milliseconds without a question after which the threads end, and with them all that they have loaded. */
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
 * What takes long to work out, in a thread of its own or in several: it neither holds up the server, nor does it
 * wait for the database, whose one connection may be busy with a map.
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

  /** The default export of the module answers; `what` names the thread to those who read the log. */
  constructor(
    private what: string,
    private module: URL,
    private options: Options = {},
  ) {
    this.#most = options.threads ?? 1
    this.#queue = new Queue(this.#most, { spare: 1 })
  }

  /** Whoever asks before the module is loaded waits for it. */
  start() {
    if (this.#free.length || this.#busy.size) return
    const worker = this.#create()
    this.#free.push(worker)
    this.#loaded = Promise.race([once(worker, 'message'), once(worker, 'exit')]).catch(() => {})
  }

  /** Calls the function of that path within the module's default export; with the signal nobody wants its answer. */
  protected async call<Result>(
    path: string[],
    parameters: unknown[],
    { help = {}, signal }: { help?: Help; signal?: AbortSignal } = {},
  ): Promise<Result> {
    // Else it would look busy, and others would have another one load the same.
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
      // While this thread was busy, the answer may have come.
      setImmediate(() => {
        if (this.#busy.get(worker) !== question) return
        this.#release(worker)?.reject(isUnwanted ? new RequestAbandoned() : takesTooLong())
        worker.terminate()
      })
    }, 1000)
  }

  /** Does what the thread asks for in the course of a question. */
  async #help(worker: Worker, { question: number, id, name, parameters }: Asked) {
    const question = this.#busy.get(worker)
    // Something may still be under way for an answer that has failed.
    if (question?.message.question !== number) return
    question.helpers++
    const told = await runFor(question.requester, () => tell(() => question.help[name](...parameters)))
    question.helpers--
    question.began = performance.now()
    worker.postMessage({ told, id })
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
      stderr: true,
      resourceLimits: memory ? { maxOldGenerationSizeMb: memory, maxYoungGenerationSizeMb: 16 } : undefined,
    })
    // Whoever listens to this process hears its threads, too.
    worker.stderr.on('data', (text) => console.error(String(text).trimEnd()))
    worker.on('message', (message: Told | { asked: Asked } | { isLoaded: true }) => {
      if ('isLoaded' in message) return
      if ('asked' in message) return this.#help(worker, message.asked)
      const question = this.#release(worker)
      // It was given up at the same moment.
      if (!question) return
      // One that was begun while the others took long isn't needed any more.
      const isSpare = this.#free.length && this.#free.length + this.#busy.size >= this.#most
      if (isSpare) worker.terminate()
      else this.#free.push(worker)
      if ('result' in message) question.resolve(message.result as never)
      else question.reject(faultFrom(message))
      this.#rest()
    })
    // The next question starts another one.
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
    // One that is within a library's call ends only after it.
    await Promise.race([Promise.all(ended), wait(3000, undefined, { ref: false })])
  }
}
