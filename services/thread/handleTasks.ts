import { parentPort, workerData } from 'node:worker_threads'
import { currentTask } from './callMainThread'
import scheduleCleanup from './scheduleCleanup'
import settle from './settle'

type Handlers = { [name: string]: Handlers & ((...parameters: unknown[]) => unknown) }

const { default: handlers } = (await import(workerData)) as { default: Handlers }
scheduleCleanup()

interface TaskMessage {
  taskId: number
  /** Undefined if the message is a response to `callMainThread`. */
  path?: string[]
  parameters: unknown[]
}

parentPort!.on('message', async ({ taskId, path, parameters }: TaskMessage) => {
  if (!path) return
  const run = () => {
    const owner = path.slice(0, -1).reduce((value, name) => value[name], handlers)
    return owner[path.at(-1)!](...parameters)
  }
  const outcome = await currentTask.run(taskId, () => settle(run))
  try {
    parentPort!.postMessage(outcome)
  } catch (error) {
    // The result can't be sent to another thread.
    parentPort!.postMessage({ error: new RangeError(String(error)) })
  }
  scheduleCleanup()
})
parentPort!.postMessage({ isLoaded: true })
