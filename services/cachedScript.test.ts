import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import createServer from './server'
import { readSettings } from './settings'
import { MemoryCounts } from './stores/Counts'

test('browsers can use a cached script, whether they requested it with an origin or without', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'application-'))
  mkdirSync(join(folder, 'assets'))
  writeFileSync(join(folder, 'assets/tool-12345678.js'), '')
  const server = await createServer(readSettings(null), folder, new MemoryCounts())
  onTestFinished(async () => {
    await server.close()
    rmSync(folder, { recursive: true })
  })
  const origin = await server.listen({ port: 0, host: 'localhost' })
  const { headers } = await fetch(`${origin}/assets/tool-12345678.js`, { headers: { origin } })
  expect(headers.get('vary')).not.toMatch(/origin/i)
  expect(headers.get('access-control-allow-origin')).toBe('*')
})
