import { parentPort, workerData } from 'node:worker_threads'
import { questions } from './ask'
import tell from './tell'
import tidyUp from './tidyUp'

type Answers = { [name: string]: Answers & ((...parameters: unknown[]) => unknown) }

const { default: answers } = (await import(workerData)) as { default: Answers }
tidyUp()

interface Question {
  question: number
  /** Undefined if the message is a response to `ask`. */
  path?: string[]
  parameters: unknown[]
}

parentPort!.on('message', async ({ question, path, parameters }: Question) => {
  if (!path) return
  const answer = () => {
    const owner = path.slice(0, -1).reduce((value, name) => value[name], answers)
    return owner[path.at(-1)!](...parameters)
  }
  const told = await questions.run(question, () => tell(answer))
  try {
    parentPort!.postMessage(told)
  } catch (error) {
    // The result can't be sent to another thread.
    parentPort!.postMessage({ error: new RangeError(String(error)) })
  }
  tidyUp()
})
parentPort!.postMessage({ isLoaded: true })
