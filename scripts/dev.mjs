import { join } from 'node:path'
import { root } from './execute.mjs'
import install from './install.mjs'
import { checkPort, readPort } from './port.mjs'
import startServices from './services.mjs'

/** Serves the application from its sources, with live reload. The services are available at the same URL. */
export default async function dev() {
  const port = readPort(8080)
  await checkPort(port)
  await install()
  const { url } = await startServices(0, { switches: true })
  process.env.SERVICES_URL = url
  const { createServer } = await import('vite')
  const server = await createServer({
    configFile: join(root, 'vite.config.ts'),
    server: { port, strictPort: true },
  })
  await server.listen()
  console.log(
    `\nThe map is at http://localhost:${port}/ and updates when you change its source files (press Ctrl+C to stop)`,
  )
}
