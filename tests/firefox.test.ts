import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { beforeAll, expect, inject, test } from 'vitest'
import { WebSocket } from 'ws'
import { findFirefox } from '../scripts/browser.mjs'
import { houseExamples } from './houseExamples'

const firefox = findFirefox()
const errors: string[] = []
let ask: (method: string, params: object) => Promise<{ context?: string; result?: { value?: unknown } }>

// The driver of the other tests wants a Firefox of its own; this is what each one speaks.
beforeAll(async () => {
  if (!firefox) return
  const profile = mkdtempSync(join(tmpdir(), 'firefox-'))
  const browser = spawn(firefox, ['--headless', '--remote-debugging-port=0', '--profile', profile])
  const address = await new Promise<string>((resolve) => {
    createInterface(browser.stderr).on('line', (line) => {
      for (const [found] of line.matchAll(/ws:\S+/g)) resolve(found)
    })
  })
  const socket = new WebSocket(`${address}/session`)
  await once(socket, 'open')
  const asked: ((result: object) => void)[] = []
  socket.on('message', (data) => {
    const { id, result, params } = JSON.parse(String(data))
    if (id !== undefined) asked[id]!(result)
    else if (params.level === 'error') errors.push(params.text)
  })
  ask = (method, params) =>
    new Promise((resolve) => socket.send(JSON.stringify({ id: asked.push(resolve) - 1, method, params })))
  await ask('session.new', { capabilities: {} })
  await ask('session.subscribe', { events: ['log.entryAdded'] })
  return async () => {
    browser.kill()
    await once(browser, 'exit')
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
  }
})

const addresses = ['builder/', ...houseExamples.map((name) => `?config=${name}`)]

test.skipIf(!firefox).each(addresses)('%s opens in Firefox, too', async (address) => {
  errors.length = 0
  const { context } = await ask('browsingContext.create', { type: 'tab' })
  await ask('browsingContext.navigate', { context, url: `${inject('services')}/${address}` })
  const expression = '[window, ...Array.from(window)].some((page) => page._viewerMap?.loaded)'
  const question = { expression, target: { context }, awaitPromise: false }
  await expect.poll(async () => (await ask('script.evaluate', question)).result?.value).toBe(true)
  await ask('browsingContext.close', { context })
  expect(errors).toEqual([])
})
