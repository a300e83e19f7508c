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
let sendCommand: (
  method: string,
  params: object,
) => Promise<{ context?: string; result?: { value?: unknown } }>

// Playwright needs its own build of Firefox, but every Firefox supports this protocol.
beforeAll(async () => {
  if (!firefox) return
  profile = mkdtempSync(join(tmpdir(), 'firefox-'))
  const args = ['--headless', '--remote-debugging-port=0', '--profile', profile]
  // As root, Firefox doesn't start in another user's home folder. The missing proxy keeps it from contacting its maker.
  const env = { ...process.env, HOME: profile, https_proxy: 'http://localhost:9' }
  const started = spawn(firefox, args, { env })
  browser = started
  const url = await new Promise<string>((resolve, reject) => {
    let output = ''
    started.stderr.on('data', (text) => {
      output += text
      const [, match] = /(ws:\S+)\s/.exec(output) ?? []
      if (match) resolve(match)
    })
    started.once('close', () => reject(new Error(`Firefox has ended: ${output}`)))
  })
  const socket = new WebSocket(`${url}/session`)
  await once(socket, 'open')
  const pending: ((result: object) => void)[] = []
  socket.on('message', (data) => {
    const { id, result = {}, message, params } = JSON.parse(String(data))
    const error = message ?? (params?.level === 'error' && params.text)
    // Slow responses on a busy machine aren't errors.
    if (error && !error.includes('There was no response within')) errors.push(error)
    pending[id]?.(result)
  })
  sendCommand = (method, params) =>
    new Promise((resolve) => socket.send(JSON.stringify({ id: pending.push(resolve) - 1, method, params })))
  await sendCommand('session.new', { capabilities: {} })
  await sendCommand('session.subscribe', { events: ['log.entryAdded'] })
})

afterAll(async () => {
  if (!browser) return
  if (browser.kill('SIGKILL')) await once(browser, 'exit')
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
})

const pages = ['builder/', ...includedExamples.map((name) => `?config=${name}`)]

test.skipIf(!firefox).each(pages)('%s opens in Firefox, too', async (page) => {
  errors.length = 0
  const { context } = await sendCommand('browsingContext.create', { type: 'tab' })
  await sendCommand('browsingContext.navigate', { context, url: `${inject('services')}/${page}` })
  const expression = '[window, ...Array.from(window)].some((page) => page._viewerMap?.loaded)'
  const parameters = { expression, target: { context }, awaitPromise: false }
  const readState = async () => ({
    errors,
    isLoaded: (await sendCommand('script.evaluate', parameters)).result?.value,
  })
  await expect.poll(readState).toEqual({ errors: [], isLoaded: true })
  await sendCommand('browsingContext.close', { context })
})
