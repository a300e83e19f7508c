import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import ServiceFault, { timeoutFault } from '../ServiceFault'
import Queue from '../turns/Queue'
import { currentRequester, RequestAbandoned, type Requester, runFor } from '../turns/requesters'
import settle, { faultFrom, type Outcome } from './settle'

/** Functions of the main thread that a worker can call while it works on a task. */
// biome-ignore lint/suspicious/noExplicitAny: each function knows its own arguments
export type Callbacks = Record<string, (...parameters: any[]) => unknown>

interface WorkerTask {
  message: { taskId: number; path: string[]; parameters: unknown[] }
  requester: Requester
  callbacks: Callbacks
  signal?: AbortSignal
  watchTimer?: NodeJS.Timeout
  /** When the worker last started computing. Waiting for callbacks doesn't count. */
  startedAt: number
  pendingCallbacks: number
  resolve(result: never): void
  reject(error: Error): void
}

interface Options {
  /** How many tasks run at the same time. Threads start when they are needed. */
  threads?: number
  /** Megabytes for the objects of each thread. A low limit frees memory sooner, but exceeding it ends the thread. */
  maxMemory?: number
  /** Milliseconds per task. A thread that takes longer is ended, and much sooner if nobody is waiting anymore. */
  taskTimeout?: number
  /** Milliseconds without a task after which the threads end, and free everything that they have loaded. */
  idleTimeout?: number
}

interface CallbackRequest {
  taskId: number
  id: number
  name: string
  parameters: unknown[]
}

const shutdownFault = new ServiceFault(503, 'The services are shutting down.')

/**
 * Runs long computations in one or more separate threads. They don't hold up the server, and don't have to wait for the
 * database, whose only connection may be busy with a map.
 */
export default class Thread {
  #idleWorkers: Worker[] = []
  #tasks = new Map<Worker, WorkerTask>()
  #queue: Queue
  #isClosed = false
  #idleTimer: NodeJS.Timeout | undefined
  #lastTaskId = 0
  #loaded: Promise<unknown> | undefined
  #maxThreads: number

  /** The module's default export contains the functions to call. `name` is the name of the thread in the log. */
  constructor(
    private name: string,
    private module: URL,
    private options: Options = {},
  ) {
    this.#maxThreads = options.threads ?? 1
    this.#queue = new Queue(this.#maxThreads, { extraSlots: 1 })
  }

  /** Loads the module in advance. Tasks that arrive in the meantime wait for it. */
  start() {
    if (this.#idleWorkers.length || this.#tasks.size) return
    const worker = this.#createWorker()
    this.#idleWorkers.push(worker)
    this.#loaded = Promise.race([once(worker, 'message'), once(worker, 'exit')]).catch(() => {})
  }

  /** Calls the function with this path in the module's default export. Abort the signal if nobody needs the result. */
  protected async call<Result>(
    path: string[],
    parameters: unknown[],
    { callbacks = {}, signal }: { callbacks?: Callbacks; signal?: AbortSignal } = {},
  ): Promise<Result> {
    // Wait for `start`. Otherwise, its worker would seem busy, and another one would load the same module.
    await this.#loaded
    if (this.#isClosed) throw shutdownFault
    const current = currentRequester()
    const requester: Requester = {
      visitor: current?.visitor,
      get isGone() {
        return !!(signal?.aborted || current?.isGone)
      },
    }
    const message = { taskId: ++this.#lastTaskId, path, parameters }
    return this.#queue.run(
      () =>
        new Promise((resolve, reject) =>
          this.#assign({
            message,
            requester,
            callbacks,
            signal,
            startedAt: 0,
            pendingCallbacks: 0,
            resolve,
            reject,
          }),
        ),
      { kind: path.join('.'), requester },
    )
  }

  #assign(task: WorkerTask) {
    clearTimeout(this.#idleTimer)
    const worker = this.#idleWorkers.pop() ?? this.#createWorker()
    this.#tasks.set(worker, task)
    this.#watch(worker, task)
    worker.postMessage(task.message)
  }

  #watch(worker: Worker, task: WorkerTask) {
    const { taskTimeout = 300_000 } = this.options
    const { requester, signal } = task
    task.startedAt = performance.now()
    task.watchTimer = setInterval(() => {
      const time = task.pendingCallbacks ? 0 : performance.now() - task.startedAt
      const isAbandoned = signal?.aborted || (time > taskTimeout / 6 && requester.isGone)
      if (time <= taskTimeout && !isAbandoned) return
      // The result may have arrived while this thread was busy.
      setImmediate(() => {
        if (this.#tasks.get(worker) !== task) return
        this.#release(worker)?.reject(isAbandoned ? new RequestAbandoned() : timeoutFault())
        worker.terminate()
      })
    }, 1000)
  }

  /** Runs a function of the main thread that a worker needs for its task. */
  async #runCallback(worker: Worker, { taskId, id, name, parameters }: CallbackRequest) {
    const task = this.#tasks.get(worker)
    // Ignore callbacks of a task that has failed.
    if (task?.message.taskId !== taskId) return
    task.pendingCallbacks++
    const outcome = await runFor(task.requester, () => settle(() => task.callbacks[name](...parameters)))
    task.pendingCallbacks--
    task.startedAt = performance.now()
    worker.postMessage({ outcome, id })
  }

  /** Marks a worker as idle, and returns its task. */
  #release(worker: Worker): WorkerTask | undefined {
    const task = this.#tasks.get(worker)
    clearInterval(task?.watchTimer)
    this.#tasks.delete(worker)
    return task
  }

  #createWorker(): Worker {
    const { maxMemory } = this.options
    const worker = new Worker(new URL('./worker.mjs', import.meta.url), {
      workerData: this.module.href,
      stderr: true,
      resourceLimits: maxMemory
        ? { maxOldGenerationSizeMb: maxMemory, maxYoungGenerationSizeMb: 16 }
        : undefined,
    })
    // Show the output of the threads with that of this process.
    worker.stderr.on('data', (text) => console.error(String(text).trimEnd()))
    worker.on('message', (message: Outcome | { callback: CallbackRequest } | { isLoaded: true }) => {
      if ('isLoaded' in message) return
      if ('callback' in message) return this.#runCallback(worker, message.callback)
      const task = this.#release(worker)
      // The task was abandoned at the same moment.
      if (!task) return
      // An additional worker that was started while the others were busy isn't needed anymore.
      const isSpare =
        this.#idleWorkers.length && this.#idleWorkers.length + this.#tasks.size >= this.#maxThreads
      if (isSpare) worker.terminate()
      else this.#idleWorkers.push(worker)
      if ('result' in message) task.resolve(message.result as never)
      else task.reject(faultFrom(message))
      this.#scheduleStop()
    })
    // The next task starts a new worker.
    const end = (error: Error) => {
      this.#idleWorkers = this.#idleWorkers.filter((other) => other !== worker)
      this.#release(worker)?.reject(error)
    }
    worker.on('error', (error) => {
      console.error(`The ${this.name} failed:`, error)
      end(error as Error)
    })
    worker.on('exit', () => end(this.#isClosed ? shutdownFault : new Error(`The ${this.name} has stopped.`)))
    return worker
  }

  #scheduleStop() {
    const { idleTimeout } = this.options
    if (!idleTimeout || this.#tasks.size) return
    this.#idleTimer = setTimeout(() => {
      for (const worker of this.#idleWorkers.splice(0)) worker.terminate()
    }, idleTimeout).unref()
  }

  async close(): Promise<void> {
    this.#isClosed = true
    this.#queue.rejectAll(shutdownFault)
    const ended = [...this.#idleWorkers, ...this.#tasks.keys()].map((worker) => worker.terminate())
    // A thread can't be ended in the middle of a library call.
    await Promise.race([Promise.all(ended), wait(3000, undefined, { ref: false })])
  }
}
