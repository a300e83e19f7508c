import { mkdirSync } from 'node:fs'
import type { TestProject } from 'vitest/node'
import type { Services } from '../services/main'
import { builtApplication } from './builtApplication'
import ownDatabase from './ownDatabase'
import startProcesses from './startProcesses'

const running = globalThis as { servicesForTests?: ReturnType<typeof start> }

/** All test projects of one run share one set of services, on a free port and with data of their own. */
export default async function setup(project: TestProject) {
  running.servicesForTests ??= start()
  const services = await running.servicesForTests
  project.provide('services', services.address)
  project.provide('accounts', services.accounts)
  return () => services.close()
}

/** A set that already runs is taken as it is: SERVICES_URL is its address, SERVICES_FOLDER its data folder. */
async function start(): Promise<Pick<Services, 'address' | 'accounts' | 'close'>> {
  const { SERVICES_URL: address, SERVICES_FOLDER: folder = 'data' } = process.env
  if (address) {
    const { readSettings } = await import('../services/settings')
    return { address, accounts: readSettings(folder).accounts, close: async () => {} }
  }
  const { startServices } = await import('../services/main')
  // Each thread writes to them.
  for (const stream of [process.stdout, process.stderr]) stream.setMaxListeners(50)
  mkdirSync(builtApplication, { recursive: true })
  const options = { port: 0, folder: null, application: builtApplication, switches: true }
  if (!process.env.DATABASE_URL) return startServices(options)
  const { address: database, remove } = await ownDatabase(process.env.DATABASE_URL)
  // As it is in earnest: no test knows which process answers.
  const services = await startProcesses(2, { ...options, database })
  return { ...services, close: () => services.close().then(remove) }
}
