import { parentPort, workerData } from 'node:worker_threads'
import { tsImport } from 'tsx/esm/api'

const { default: answers } = await tsImport(workerData, import.meta.url)

parentPort.on('message', ({ id, path, parameters }) => {
  try {
    const owner = path.slice(0, -1).reduce((value, name) => value[name], answers)
    parentPort.postMessage({ id, result: owner[path.at(-1)](...parameters) })
  } catch (error) {
    parentPort.postMessage({ id, error: String(error?.stack ?? error) })
  }
})
