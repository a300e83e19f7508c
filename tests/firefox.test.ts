import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, inject, test } from 'vitest'
import { WebSocket } from 'ws'
import { findFirefox } from '../scripts/browser.mjs'
import { includedExamples } from './included'

const firefox = findFirefox()
const errors: string[] = []
let profile: string
let browser: ChildProcess | undefined
let ask: (method: string, params: object) => Promise<{ context?: string; result?: { value?: unknown } }>

// Playwright needs its own build of Firefox, but every Firefox supports this protocol.
beforeAll(async () => {
  if (!firefox) return
  profile = mkdtempSync(join(tmpdir(), 'firefox-'))
  const args = ['--headless', '--remote-debugging-port=0', '--profile', profile]
  // As root, Firefox doesn't start in another user's home folder. The missing proxy keeps it from contacting its maker.
  const env = { ...process.env, HOME: profile, https_proxy: 'http://localhost:9' }
  const started = spawn(firefox, args, { env })
  browser = started
  const address = await new Promise<string>((resolve, reject) => {
    let said = ''
    started.stderr.on('data', (text) => {
      said += text
      const [, found] = /(ws:\S+)\s/.exec(said) ?? []
      if (found) resolve(found)
    })
    started.once('close', () => reject(new Error(`Firefox has ended: ${said}`)))
  })
  const socket = new WebSocket(`${address}/session`)
  await once(socket, 'open')
  const asked: ((result: object) => void)[] = []
  socket.on('message', (data) => {
    const { id, result = {}, message, params } = JSON.parse(String(data))
    const error = message ?? (params?.level === 'error' && params.text)
    // Slow responses on a busy machine aren't errors.
    if (error && !error.includes('There was no response within')) errors.push(error)
    asked[id]?.(result)
  })
  ask = (method, params) =>
    new Promise((resolve) => socket.send(JSON.stringify({ id: asked.push(resolve) - 1, method, params })))
  await ask('session.new', { capabilities: {} })
  await ask('session.subscribe', { events: ['log.entryAdded'] })
})

afterAll(async () => {
  if (!browser) return
  if (browser.kill('SIGKILL')) await once(browser, 'exit')
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
})

const addresses = ['builder/', ...includedExamples.map((name) => `?config=${name}`)]

test.skipIf(!firefox).each(addresses)('%s opens in Firefox, too', async (address) => {
  errors.length = 0
  const { context } = await ask('browsingContext.create', { type: 'tab' })
  await ask('browsingContext.navigate', { context, url: `${inject('services')}/${address}` })
  const expression = '[window, ...Array.from(window)].some((page) => page._viewerMap?.loaded)'
  const question = { expression, target: { context }, awaitPromise: false }
  const look = async () => ({ errors, isLoaded: (await ask('script.evaluate', question)).result?.value })
  await expect.poll(look).toEqual({ errors: [], isLoaded: true })
  await ask('browsingContext.close', { context })
})
