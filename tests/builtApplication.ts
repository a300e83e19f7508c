import { cpSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { TestProject } from 'vitest/node'

const root = fileURLToPath(new URL('../', import.meta.url))

/** Where each run has the application that whole pages are tested with: the services for tests serve it, and take it away. */
export const builtApplication = `${root}node_modules/.cache/application-${process.pid}`

export default async function setup(project: TestProject) {
  project.provide('application', builtApplication)
  if (process.env.SERVICES_URL) return
  // Who has just built the application names its folder. Tests put files of their own beside a copy's.
  if (process.env.BUILT_APPLICATION)
    cpSync(process.env.BUILT_APPLICATION, builtApplication, { recursive: true })
  else {
    const { build } = await import('vite')
    // A test run's own environment would make another application than the one that is delivered.
    process.env.NODE_ENV = 'production'
    await build({
      configFile: `${root}vite.config.ts`,
      logLevel: 'error',
      build: { outDir: builtApplication, emptyOutDir: true, sourcemap: false },
    })
    process.env.NODE_ENV = 'test'
  }
}
