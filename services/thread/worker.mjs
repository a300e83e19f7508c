import { parentPort, workerData } from 'node:worker_threads'
import { tsImport } from 'tsx/esm/api'

const { default: answers } = await tsImport(workerData, import.meta.url)
const { default: tidyUp } = await tsImport('./tidyUp.ts', import.meta.url)
tidyUp()

parentPort.on('message', async ({ path, parameters }) => {
  try {
    const owner = path.slice(0, -1).reduce((value, name) => value[name], answers)
    parentPort.postMessage({ result: await owner[path.at(-1)](...parameters) })
  } catch (error) {
    // A DOMException doesn't get through to another thread.
    const isPlain = error instanceof Error && !(error instanceof DOMException)
    parentPort.postMessage({ error: isPlain ? error : new RangeError(String(error)) })
  }
  tidyUp()
})
