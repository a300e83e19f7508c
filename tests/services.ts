import { mkdirSync, rmSync } from 'node:fs'
import type { TestProject } from 'vitest/node'
import type { Services } from '../services/main'
import { builtApplication } from './builtApplication'
import startTestServices from './startTestServices'

const running = globalThis as { servicesForTests?: ReturnType<typeof start> }

/** All test projects of a run share one set of services, on a free port and with separate data. */
export default async function setup(project: TestProject) {
  running.servicesForTests ??= start()
  const services = await running.servicesForTests
  project.provide('services', services.url)
  project.provide('accounts', services.accounts)
  return () => services.close()
}

/** `SERVICES_URL` is the URL of services that are already running, and `SERVICES_FOLDER` is their data folder. */
async function start(): Promise<Pick<Services, 'url' | 'accounts' | 'close'>> {
  const { SERVICES_URL: url, SERVICES_FOLDER: folder = 'data' } = process.env
  if (url) {
    const { readSettings } = await import('../services/settings')
    return { url, accounts: readSettings(folder).accounts, close: async () => {} }
  }
  mkdirSync(builtApplication, { recursive: true })
  const services = await startTestServices({ application: builtApplication, switches: true })
  const stop = async () => {
    await services.close()
    rmSync(builtApplication, { recursive: true, force: true })
  }
  let stopped: Promise<void> | undefined
  return { ...services, close: () => (stopped ??= stop()) }
}
