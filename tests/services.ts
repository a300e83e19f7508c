import { mkdirSync, rmSync } from 'node:fs'
import type { TestProject } from 'vitest/node'
import type { Services } from '../services/main'
import { builtApplication } from './builtApplication'
import ownServices from './ownServices'

const running = globalThis as { servicesForTests?: ReturnType<typeof start> }

/** All test projects of a run share one set of services, on a free port and with separate data. */
export default async function setup(project: TestProject) {
  running.servicesForTests ??= start()
  const services = await running.servicesForTests
  project.provide('services', services.address)
  project.provide('accounts', services.accounts)
  return () => services.close()
}

/** `SERVICES_URL` is the URL of services that are already running, and `SERVICES_FOLDER` is their data folder. */
async function start(): Promise<Pick<Services, 'address' | 'accounts' | 'close'>> {
  const { SERVICES_URL: address, SERVICES_FOLDER: folder = 'data' } = process.env
  if (address) {
    const { readSettings } = await import('../services/settings')
    return { address, accounts: readSettings(folder).accounts, close: async () => {} }
  }
  mkdirSync(builtApplication, { recursive: true })
  const services = await ownServices({ application: builtApplication, switches: true })
  const end = async () => {
    await services.close()
    rmSync(builtApplication, { recursive: true, force: true })
  }
  let ended: Promise<void> | undefined
  return { ...services, close: () => (ended ??= end()) }
}
