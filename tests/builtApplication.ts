import { cpSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { TestProject } from 'vitest/node'

const root = fileURLToPath(new URL('../', import.meta.url))

/** The folder for the built application that this run tests. The test services serve it, and delete it afterward. */
export const builtApplication = `${root}node_modules/.cache/application-${process.pid}`

export default async function setup(project: TestProject) {
  project.provide('application', builtApplication)
  if (process.env.SERVICES_URL) return
  // If the application was just built, `BUILT_APPLICATION` is its folder. Use a copy, because tests add files.
  if (process.env.BUILT_APPLICATION)
    cpSync(process.env.BUILT_APPLICATION, builtApplication, { recursive: true })
  else {
    const { build } = await import('vite')
    // In the environment of a test run, the build would differ from the one that is delivered.
    process.env.NODE_ENV = 'production'
    await build({
      configFile: `${root}vite.config.ts`,
      logLevel: 'error',
      build: { outDir: builtApplication, emptyOutDir: true, sourcemap: false },
    })
    process.env.NODE_ENV = 'test'
  }
}
