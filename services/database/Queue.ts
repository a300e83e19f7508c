import { type Asker, Unwanted } from './askers'
import type { Row, Statement } from './Database'

export interface Task {
  /** Milliseconds, if not as long as others may take. */
  limit?: number
  message: { statements?: Statement[]; transaction?: boolean; close?: boolean }
  asker?: Asker
  resolve(results: Row[][]): void
  reject(error: Error): void
}

/** Whether nobody waits for it any more; what changes records is done all the same. */
export function isUnwanted({ asker, message: { statements, transaction } }: Task): boolean {
  return !!asker?.isGone && !transaction && !!statements?.every(({ text }) => /^\s*SELECT\b/i.test(text))
}

/**
 * What waits for the one connection. Short statements overtake long ones, until these have waited many times as
 * long as they take.
 */
export default class Queue {
  #waiting: { task: Task; since: number }[] = []
  /** How long a statement of the same text takes, in milliseconds. */
  #times = new Map<string, number>()

  add(task: Task) {
    this.#waiting.push({ task, since: performance.now() })
  }

  next(): Task | undefined {
    for (const { task } of this.#take((task) => isUnwanted(task))) task.reject(new Unwanted())
    const now = performance.now()
    let [first, most] = [undefined as Task | undefined, -1]
    for (const { task, since } of this.#waiting) {
      const urgency = (now - since) / this.#timeOf(task)
      if (urgency > most) [first, most] = [task, urgency]
    }
    this.#take((task) => task === first)
    return first
  }

  /** Learns how long a task took. */
  note({ message: { statements } }: Task, time: number) {
    if (!statements?.length) return
    if (this.#times.size > 2000) this.#times.clear()
    const { text } = statements[0]
    this.#times.set(text, Math.max(0.2, (time + (this.#times.get(text) ?? time)) / 2))
  }

  /** Empties it. */
  takeAll(): Task[] {
    return this.#take(() => true).map(({ task }) => task)
  }

  #timeOf({ message: { statements } }: Task): number {
    // The end comes when all is done.
    return statements?.length ? (this.#times.get(statements[0].text) ?? 5) : Infinity
  }

  #take(isMeant: (task: Task) => boolean) {
    const taken = this.#waiting.filter(({ task }) => isMeant(task))
    if (taken.length) this.#waiting = this.#waiting.filter(({ task }) => !isMeant(task))
    return taken
  }
}
