import { fileURLToPath } from 'node:url'
import type { TestProject } from 'vitest/node'

const root = fileURLToPath(new URL('../', import.meta.url))

/** Where the application that whole pages are tested with is built; the services for tests serve it. */
export const builtApplication = `${root}node_modules/.cache/application`

export default async function setup(_project: TestProject) {
  if (process.env.SERVICES_URL) return
  const { build } = await import('vite')
  await build({
    configFile: `${root}vite.config.ts`,
    logLevel: 'error',
    build: { outDir: builtApplication, emptyOutDir: true, sourcemap: false },
  })
}
