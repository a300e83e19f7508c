import { parentPort } from 'node:worker_threads'
import { tsImport } from 'tsx/esm/api'

const { default: gazetteers } = await tsImport('./gazetteers.ts', import.meta.url)

parentPort.on('message', ({ id, locator, operation, parameters }) => {
  try {
    parentPort.postMessage({ id, result: gazetteers[locator][operation](...parameters) })
  } catch (error) {
    parentPort.postMessage({ id, error: String(error?.stack ?? error) })
  }
})
