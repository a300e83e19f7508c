import type { Options } from '../services/main'
import ownDatabase from './ownDatabase'
import startProcesses from './startProcesses'

/** A set of services with data of its own, in the database that is being tested. */
export default async function ownServices(options: Partial<Options> = {}) {
  const { DATABASE_URL: server } = process.env
  const database = server ? await ownDatabase(server) : undefined
  // As it is in earnest: with a server no test knows which process answers.
  const services = await startProcesses(database ? 2 : 1, {
    port: 0,
    folder: null,
    database: database?.address,
    computingLimit: 3000,
    ...options,
  })
  return {
    ...services,
    async close() {
      await services.close()
      await database?.remove()
    },
  }
}
