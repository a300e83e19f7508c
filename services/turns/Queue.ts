import ServiceFault from '../ServiceFault'
import { excludeWait } from './measureTime'
import { currentRequester, RequestAbandoned, type Requester } from './requesters'

interface TaskOptions {
  /** Tasks of one kind take about the same time. */
  kind?: string
  requester?: Requester
  /** Cancels the wait. */
  signal?: AbortSignal
  /** Run the task even if its requester has gone. */
  isNeeded?: boolean
  /** Run the task after all others. */
  isLast?: boolean
}

interface QueuedTask extends TaskOptions {
  queuedAt: number
  start(): void
  fail(reason: unknown): void
}

interface Visitor {
  /** Milliseconds that the visitor's finished tasks took. */
  timeUsed: number
  /** Start times of the running tasks. */
  running: number[]
  waiting: Set<QueuedTask>
}

interface Options {
  maxWaiting?: number
  /**
   * How many extra tasks can run while long ones take all slots. The default is 1, or 0 in a queue that runs one task
   * at a time.
   */
  extraSlots?: number
}

/** Once all running tasks have taken this many milliseconds, visitors without one get an extra slot. */
const extraSlotDelay = 500
const maxKinds = 2000
/** The times of kinds with longer names aren't stored. */
const maxKindLength = 20_000
/** Milliseconds that a task of an unknown kind is expected to take. */
const defaultTime = 5

/**
 * Limits how many tasks run at the same time. The visitor whose tasks have taken the least time goes next, so that many
 * tasks of one visitor don't delay the few of another. Among a visitor's own tasks, short ones overtake long ones,
 * until these have waited many times as long as they take. While long tasks take all slots, visitors without a running
 * task can use an extra one.
 */
export default class Queue {
  #visitors = new Map<string, Visitor>()
  /** Start times of the running tasks. */
  #running: number[] = []
  #waitingCount = 0
  /**
   * The time used by the visitor who had the last turn. New visitors start with it, so staying away gives no advantage.
   */
  #baseline = 0
  /** How long tasks of each kind take, in milliseconds. */
  #timesByKind = new Map<string, number>()
  #timer: NodeJS.Timeout | undefined
  #maxWaiting: number
  #extraSlots: number

  constructor(
    private maxRunning: number,
    { maxWaiting = Number.POSITIVE_INFINITY, extraSlots = maxRunning > 1 ? 1 : 0 }: Options = {},
  ) {
    this.#maxWaiting = maxWaiting
    this.#extraSlots = extraSlots
  }

  /** Runs a task when it is its turn. Fails at once if too many are waiting, or if the requester has gone. */
  async run<T>(work: () => Promise<T>, taskOptions: TaskOptions = {}): Promise<T> {
    const options = { ...taskOptions, requester: taskOptions.requester ?? currentRequester() }
    if (isAbandoned(options)) throw new RequestAbandoned()
    const name = options.requester?.visitor ?? ''
    const visitor = this.#visitors.get(name) ?? { timeUsed: this.#baseline, running: [], waiting: new Set() }
    this.#visitors.set(name, visitor)
    const arrivedAt = performance.now()
    const startedAt = this.#canStart(visitor) ? this.#start(visitor) : await this.#wait(visitor, options)
    excludeWait(startedAt - arrivedAt)
    try {
      options.signal?.throwIfAborted()
      return await work()
    } finally {
      this.#finish(visitor, startedAt, options.kind)
    }
  }

  get hasWaiting(): boolean {
    return this.#waitingCount > 0
  }

  /** Rejects all waiting tasks. Running ones continue. */
  rejectAll(reason: unknown) {
    for (const { waiting } of this.#visitors.values()) for (const task of waiting) task.fail(reason)
  }

  #canStart({ running }: Visitor, now = performance.now()): boolean {
    if (this.#running.length < this.maxRunning) return true
    if (running.length || this.#running.length >= this.maxRunning + this.#extraSlots) return false
    return this.#running.every((startedAt) => now - startedAt >= extraSlotDelay)
  }

  /** Returns the start time. */
  #start(visitor: Visitor): number {
    const now = performance.now()
    this.#baseline = Math.max(this.#baseline, timeUsedBy(visitor, now))
    this.#running.push(now)
    visitor.running.push(now)
    clearTimeout(this.#timer)
    if (this.#extraSlots && this.#running.length >= this.maxRunning)
      this.#timer = setTimeout(() => this.#startNext(), extraSlotDelay + 1).unref()
    return now
  }

  #finish(visitor: Visitor, startedAt: number, kind = '') {
    const time = performance.now() - startedAt
    for (const running of [this.#running, visitor.running]) running.splice(running.indexOf(startedAt), 1)
    visitor.timeUsed += time
    if (this.#timesByKind.size >= maxKinds) this.#timesByKind.clear()
    if (kind.length <= maxKindLength)
      this.#timesByKind.set(kind, Math.max(0.2, (time + (this.#timesByKind.get(kind) ?? time)) / 2))
    this.#startNext()
  }

  async #wait(visitor: Visitor, options: TaskOptions): Promise<number> {
    if (this.#waitingCount >= this.#maxWaiting) this.#dropTask(visitor)
    const { signal } = options
    let cancel = () => {}
    try {
      return await new Promise((resolve, reject) => {
        const remove = () => {
          if (visitor.waiting.delete(task)) this.#waitingCount--
        }
        const task: QueuedTask = {
          ...options,
          queuedAt: performance.now(),
          start: () => {
            remove()
            resolve(this.#start(visitor))
          },
          fail(reason) {
            remove()
            reject(reason)
          },
        }
        cancel = () => task.fail(signal?.reason)
        signal?.addEventListener('abort', cancel, { once: true })
        visitor.waiting.add(task)
        this.#waitingCount++
      })
    } finally {
      signal?.removeEventListener('abort', cancel)
    }
  }

  #startNext() {
    const now = performance.now()
    let next: QueuedTask | undefined
    let minTime = Number.POSITIVE_INFINITY
    for (const [name, visitor] of this.#visitors) {
      const task = this.#findMostUrgent(visitor, now)
      const timeUsed = timeUsedBy(visitor, now)
      if (task) {
        const after = timeUsed + this.#timeOf(task)
        if ((!next || after < minTime) && this.#canStart(visitor, now)) [next, minTime] = [task, after]
      } else if (!visitor.running.length && timeUsed <= this.#baseline) this.#visitors.delete(name)
    }
    if (next) next.start()
    else if (!this.#running.length) {
      this.#visitors.clear()
      this.#baseline = 0
    }
  }

  /** The visitor's most urgent task. Tasks that nobody waits for anymore are removed. */
  #findMostUrgent({ waiting }: Visitor, now: number): QueuedTask | undefined {
    let [first, maxUrgency] = [undefined as QueuedTask | undefined, -1]
    for (const task of waiting) {
      const urgency = (now - task.queuedAt) / this.#timeOf(task)
      if (isAbandoned(task)) task.fail(new RequestAbandoned())
      else if (urgency > maxUrgency) [first, maxUrgency] = [task, urgency]
    }
    return first
  }

  #timeOf({ kind = '', isLast }: QueuedTask): number {
    return isLast ? Number.POSITIVE_INFINITY : (this.#timesByKind.get(kind) ?? defaultTime)
  }

  /** Removes the last task of the visitor with the most waiting tasks, or fails if this visitor has about as many. */
  #dropTask(visitor: Visitor) {
    const fullFault = new ServiceFault(503, 'Too many requests are waiting. Try again in a while.')
    const waitingTasks = [...this.#visitors.values()].map(({ waiting }) => waiting)
    const longest = waitingTasks.reduce((a, b) => (b.size > a.size ? b : a))
    if (longest.size <= visitor.waiting.size + 1) throw fullFault
    ;[...longest].at(-1)!.fail(fullFault)
  }
}

function isAbandoned({ requester, isNeeded }: TaskOptions): boolean {
  return !!requester?.isGone && !isNeeded
}

function timeUsedBy({ timeUsed, running }: Visitor, now: number): number {
  return running.reduce((sum, startedAt) => sum + now - startedAt, timeUsed)
}
