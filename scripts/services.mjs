import { join } from 'node:path'
import { root } from './execute.mjs'
import { describePortError } from './port.mjs'
import UserError from './UserError.mjs'

/** Starts the services with the data in `data` or in the database at DATABASE_URL. They stop when this program ends. */
export default async function startServices(port, options) {
  const { register } = await import('tsx/esm/api')
  register()
  const { startServices } = await import('../services/main.ts')
  const services = await startServices({
    port,
    folder: join(root, 'data'),
    database: process.env.DATABASE_URL,
    host: process.env.LISTEN,
    onProgress: console.log,
    ...options,
  }).catch((error) => {
    if (
      /^(Folder(InUse|NotWritable|FromOtherVersion)|(Database|Folder|Settings|Table)NotUsable)$/.test(
        error.name,
      )
    )
      throw new UserError(error.message)
    throw error.name === 'PortInUse' ? new UserError(describePortError(port)) : error
  })
  let closingSince = 0
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, async () => {
      // Ctrl+C sends two signals: one from the terminal, and one from the parent process. Treat both as the first.
      if (closingSince && Date.now() - closingSince > 1000) process.exit(1)
      if (closingSince) return
      closingSince = Date.now()
      await services.close()
      process.exit(0)
    })
  }
  return services
}
