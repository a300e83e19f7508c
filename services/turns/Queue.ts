import ServiceFault from '../ServiceFault'
import { currentRequester, RequestAbandoned, type Requester } from './requesters'
import { noteWait } from './timeOf'

interface Wish {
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

interface Turn extends Wish {
  since: number
  begin(): void
  refuse(reason: unknown): void
}

interface Visitor {
  /** Milliseconds that the visitor's finished tasks took. */
  had: number
  /** Start times of the running tasks. */
  running: number[]
  waiting: Set<Turn>
}

interface Options {
  mostWaiting?: number
  /**
   * How many extra tasks can run while long ones take all places. The default is 1, or 0 in a queue that runs one task
   * at a time.
   */
  spare?: number
}

/** Once all running tasks have taken this many milliseconds, visitors without one get an extra place. */
const patience = 500
const mostKinds = 2000
/** The times of kinds with longer names aren't stored. */
const longestKind = 20_000
/** Milliseconds that a task of an unknown kind is expected to take. */
const usual = 5

/**
 * Limits how many tasks run at the same time. The visitor whose tasks have taken the least time goes next, so that many
 * tasks of one visitor don't delay the few of another. Among a visitor's own tasks, short ones overtake long ones,
 * until these have waited many times as long as they take. While long tasks take all places, visitors without a running
 * task can use an extra one.
 */
export default class Queue {
  #visitors = new Map<string, Visitor>()
  /** Start times of the running tasks. */
  #running: number[] = []
  #waiting = 0
  /**
   * The time used by the visitor who had the last turn. New visitors start with it, so staying away gives no advantage.
   */
  #least = 0
  /** How long tasks of each kind take, in milliseconds. */
  #times = new Map<string, number>()
  #timer: NodeJS.Timeout | undefined
  #mostWaiting: number
  #spare: number

  constructor(
    private mostRunning: number,
    { mostWaiting = Number.POSITIVE_INFINITY, spare = mostRunning > 1 ? 1 : 0 }: Options = {},
  ) {
    this.#mostWaiting = mostWaiting
    this.#spare = spare
  }

  /** Runs a task when it is its turn. Fails at once if too many are waiting, or if the requester has gone. */
  async run<T>(work: () => Promise<T>, given: Wish = {}): Promise<T> {
    const wish = { ...given, requester: given.requester ?? currentRequester() }
    if (isUnwanted(wish)) throw new RequestAbandoned()
    const name = wish.requester?.visitor ?? ''
    const visitor = this.#visitors.get(name) ?? { had: this.#least, running: [], waiting: new Set() }
    this.#visitors.set(name, visitor)
    const came = performance.now()
    const began = this.#hasPlace(visitor) ? this.#enter(visitor) : await this.#wait(visitor, wish)
    noteWait(began - came)
    try {
      wish.signal?.throwIfAborted()
      return await work()
    } finally {
      this.#leave(visitor, began, wish.kind)
    }
  }

  /** Whether any task is waiting. */
  get isAwaited(): boolean {
    return this.#waiting > 0
  }

  /** Rejects all waiting tasks. Running ones continue. */
  refuseAll(reason: unknown) {
    for (const { waiting } of this.#visitors.values()) for (const turn of waiting) turn.refuse(reason)
  }

  #hasPlace({ running }: Visitor, now = performance.now()): boolean {
    if (this.#running.length < this.mostRunning) return true
    if (running.length || this.#running.length >= this.mostRunning + this.#spare) return false
    return this.#running.every((since) => now - since >= patience)
  }

  /** Returns the start time. */
  #enter(visitor: Visitor): number {
    const now = performance.now()
    this.#least = Math.max(this.#least, hadBy(visitor, now))
    this.#running.push(now)
    visitor.running.push(now)
    clearTimeout(this.#timer)
    if (this.#spare && this.#running.length >= this.mostRunning)
      this.#timer = setTimeout(() => this.#beginNext(), patience + 1).unref()
    return now
  }

  #leave(visitor: Visitor, began: number, kind = '') {
    const time = performance.now() - began
    for (const running of [this.#running, visitor.running]) running.splice(running.indexOf(began), 1)
    visitor.had += time
    if (this.#times.size >= mostKinds) this.#times.clear()
    if (kind.length <= longestKind)
      this.#times.set(kind, Math.max(0.2, (time + (this.#times.get(kind) ?? time)) / 2))
    this.#beginNext()
  }

  async #wait(visitor: Visitor, wish: Wish): Promise<number> {
    if (this.#waiting >= this.#mostWaiting) this.#makeRoom(visitor)
    const { signal } = wish
    let leave = () => {}
    try {
      return await new Promise((resolve, reject) => {
        const end = () => {
          if (visitor.waiting.delete(turn)) this.#waiting--
        }
        const turn: Turn = {
          ...wish,
          since: performance.now(),
          begin: () => {
            end()
            resolve(this.#enter(visitor))
          },
          refuse(reason) {
            end()
            reject(reason)
          },
        }
        leave = () => turn.refuse(signal?.reason)
        signal?.addEventListener('abort', leave, { once: true })
        visitor.waiting.add(turn)
        this.#waiting++
      })
    } finally {
      signal?.removeEventListener('abort', leave)
    }
  }

  #beginNext() {
    const now = performance.now()
    let next: Turn | undefined
    let least = Number.POSITIVE_INFINITY
    for (const [name, visitor] of this.#visitors) {
      const turn = this.#firstOf(visitor, now)
      const had = hadBy(visitor, now)
      if (turn) {
        const after = had + this.#timeOf(turn)
        if ((!next || after < least) && this.#hasPlace(visitor, now)) [next, least] = [turn, after]
      } else if (!visitor.running.length && had <= this.#least) this.#visitors.delete(name)
    }
    if (next) next.begin()
    else if (!this.#running.length) {
      this.#visitors.clear()
      this.#least = 0
    }
  }

  /** The visitor's most urgent task. Tasks that nobody waits for anymore are removed. */
  #firstOf({ waiting }: Visitor, now: number): Turn | undefined {
    let [first, most] = [undefined as Turn | undefined, -1]
    for (const turn of waiting) {
      const urgency = (now - turn.since) / this.#timeOf(turn)
      if (isUnwanted(turn)) turn.refuse(new RequestAbandoned())
      else if (urgency > most) [first, most] = [turn, urgency]
    }
    return first
  }

  #timeOf({ kind = '', isLast }: Turn): number {
    return isLast ? Number.POSITIVE_INFINITY : (this.#times.get(kind) ?? usual)
  }

  /** Removes the last task of the visitor with the most waiting tasks, or fails if this visitor has about as many. */
  #makeRoom(visitor: Visitor) {
    const full = new ServiceFault(503, 'Too many requests are waiting. Try again in a while.')
    const sizes = [...this.#visitors.values()].map(({ waiting }) => waiting)
    const longest = sizes.reduce((a, b) => (b.size > a.size ? b : a))
    if (longest.size <= visitor.waiting.size + 1) throw full
    ;[...longest].at(-1)!.refuse(full)
  }
}

function isUnwanted({ requester, isNeeded }: Wish): boolean {
  return !!requester?.isGone && !isNeeded
}

function hadBy({ had, running }: Visitor, now: number): number {
  return running.reduce((sum, since) => sum + now - since, had)
}
