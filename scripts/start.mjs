import cluster from 'node:cluster'
import { checkFilesSeparately } from './checkFiles.mjs'
import { executeTool } from './execute.mjs'
import install from './install.mjs'
import { checkPort, readPort } from './port.mjs'
import startServices from './services.mjs'
import startProcesses, { readProcessCount } from './startProcesses.mjs'
import UserError from './UserError.mjs'

/** Builds the application and serves it with its services from one URL. */
export default async function start() {
  const port = readPort(8080)
  const processCount = readProcessCount()
  // The parent process has already built the application.
  if (cluster.isWorker) return startServices(port, cluster.worker.id > 1 && { onProgress: () => {} })
  await checkPort(port)
  await install()
  await checkFilesSeparately()
  console.log('Building the application ...')
  if ((await executeTool('vite/bin/vite.js', ['build', '--logLevel', 'warn'])) !== 0)
    throw new UserError('The application could not be built. See the errors above.')
  await startProcesses(processCount)
  console.log(`\nThe map is at http://localhost:${port}/ (press Ctrl+C to stop)`)
}
