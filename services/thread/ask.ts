import { AsyncLocalStorage } from 'node:async_hooks'
import { parentPort } from 'node:worker_threads'
import { faultFrom, type Told } from './tell'

/** The question that the current code works on. */
export const questions = new AsyncLocalStorage<number>()

const waiting = new Map<number, { resolve(result: never): void; reject(error: Error): void }>()
let last = 0

/** Calls a function of the thread that waits for the answer: the one with this name in its `help`. */
export default function ask<Result>(name: string, ...parameters: unknown[]): Promise<Result> {
  // Don't listen earlier: the port starts with its first listener, which must be the one for questions.
  if (!last) parentPort!.on('message', listen)
  const id = ++last
  return new Promise((resolve, reject) => {
    waiting.set(id, { resolve, reject })
    parentPort!.postMessage({ asked: { question: questions.getStore(), id, name, parameters } })
  })
}

function listen({ told, id }: { told?: Told; id: number }) {
  if (!told) return
  const { resolve, reject } = waiting.get(id)!
  waiting.delete(id)
  if ('result' in told) resolve(told.result as never)
  else reject(faultFrom(told))
}
