import ServiceFault from '../ServiceFault'
import { currentRequester, RequestAbandoned, type Requester } from './requesters'
import { noteWait } from './timeOf'

interface Wish {
  /** Things of one kind take about as long as each other. */
  kind?: string
  requester?: Requester
  /** Ends the waiting. */
  signal?: AbortSignal
  /** It is done even if nobody waits for it any more. */
  isNeeded?: boolean
  /** It comes after everything else. */
  isLast?: boolean
}

interface Turn extends Wish {
  since: number
  begin(): void
  refuse(reason: unknown): void
}

interface Visitor {
  /** Milliseconds that went into what was done for him. */
  had: number
  /** Since when each thing is being done. */
  running: number[]
  waiting: Set<Turn>
}

interface Options {
  mostWaiting?: number
  /** For how many things more it can make room: for one, unless all must follow one after the other. */
  spare?: number
}

/** Milliseconds that others may have all places before somebody who has none gets a place more. */
const patience = 500
const mostKinds = 2000
/** Longer names aren't remembered. */
const longestKind = 20_000
/** Milliseconds that something new is thought to take. */
const usual = 5

/**
 * Lets so many things be done at once. Next is whoever has had the least: no visitor's many keep another one's few from
 * their turn. Of what one visitor waits for, short things overtake long ones, until these have waited many times as
 * long as they take. Where long things hold all places, there is a spare one for whoever has none of them.
 */
export default class Queue {
  #visitors = new Map<string, Visitor>()
  /** Since when each thing is being done. */
  #running: number[] = []
  #waiting = 0
  /** What the last one who got a turn had had by then. Whoever comes begins there: having stayed away earns nothing. */
  #least = 0
  /** How long things of a kind take, in milliseconds. */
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

  /** Fails at once where too many wait already, and where nobody waits for it any more. */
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

  /** Whether somebody waits for a turn. */
  get isAwaited(): boolean {
    return this.#waiting > 0
  }

  /** Empties it. */
  refuseAll(reason: unknown) {
    for (const { waiting } of this.#visitors.values()) for (const turn of waiting) turn.refuse(reason)
  }

  #hasPlace({ running }: Visitor, now = performance.now()): boolean {
    if (this.#running.length < this.mostRunning) return true
    if (running.length || this.#running.length >= this.mostRunning + this.#spare) return false
    return this.#running.every((since) => now - since >= patience)
  }

  /** Answers when that was. */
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

  /** What a visitor waits for most urgently; what nobody waits for any more is left out. */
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

  /** Whoever waits for the most gives way to somebody who waits for less. */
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
