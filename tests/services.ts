import type { TestProject } from 'vitest/node'

declare module 'vitest' {
  export interface ProvidedContext {
    /** The address of the embedded services, without a slash at its end. */
    services: string
  }
}

const running = globalThis as { servicesForTests?: Promise<{ address: string; close(): Promise<void> }> }

/** All test projects of one run share one set of services, on a free port and with data of their own. */
export default async function setup(project: TestProject) {
  running.servicesForTests ??= start()
  const services = await running.servicesForTests
  project.provide('services', services.address)
  return () => services.close()
}

async function start() {
  if (process.env.SERVICES_URL) return { address: process.env.SERVICES_URL, close: async () => {} }
  const { startServices } = await import('../services/main')
  return startServices({ port: 0, folder: null })
}
