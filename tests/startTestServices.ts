import type { Options } from '../services/main'
import createTestDatabase from './createTestDatabase'
import startProcesses from './startProcesses'

/** Starts services with their own data, in the database that is being tested. */
export default async function startTestServices(options: Partial<Options> = {}) {
  const { DATABASE_URL: server } = process.env
  const database = server ? await createTestDatabase(server) : undefined
  // With a database server, run several processes as in production. Tests don't know which one responds.
  const services = await startProcesses(database ? 2 : 1, {
    port: 0,
    folder: null,
    database: database?.url,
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
