import { AsyncLocalStorage } from 'node:async_hooks'
import { parentPort } from 'node:worker_threads'
import { faultFrom, type Outcome } from './settle'

/** The ID of the task that the current code belongs to. */
export const currentTask = new AsyncLocalStorage<number>()

const pendingCalls = new Map<number, { resolve(result: never): void; reject(error: Error): void }>()
let lastId = 0

/** Calls a function of the main thread: the one with this name in the task's `callbacks`. */
export default function callMainThread<Result>(name: string, ...parameters: unknown[]): Promise<Result> {
  // Don't listen earlier: the port starts with its first listener, which must be the one for tasks.
  if (!lastId) parentPort!.on('message', handleResponse)
  const id = ++lastId
  return new Promise((resolve, reject) => {
    pendingCalls.set(id, { resolve, reject })
    parentPort!.postMessage({ callback: { taskId: currentTask.getStore(), id, name, parameters } })
  })
}

function handleResponse({ outcome, id }: { outcome?: Outcome; id: number }) {
  if (!outcome) return
  const { resolve, reject } = pendingCalls.get(id)!
  pendingCalls.delete(id)
  if ('result' in outcome) resolve(outcome.result as never)
  else reject(faultFrom(outcome))
}
