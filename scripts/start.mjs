import { executeTool } from './execute.mjs'
import install from './install.mjs'
import { checkPort, readPort } from './port.mjs'
import startServices from './services.mjs'
import Trouble from './Trouble.mjs'

/** Builds the application and serves it with its services from one address. */
export default async function start() {
  const port = readPort(8080)
  await checkPort(port)
  await install()
  console.log('Building the application ...')
  if ((await executeTool('vite/bin/vite.js', ['build', '--logLevel', 'warn'])) !== 0)
    throw new Trouble('The application could not be built: what is wrong stands above.')
  const { address } = await startServices(port)
  console.log(`\nThe map is at ${address}/ (Ctrl+C ends it)`)
}
