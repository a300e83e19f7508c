import { randomBytes } from 'node:crypto'
import { request } from 'node:http'
import { expect, inject, test } from 'vitest'

const services = inject('services')
const info = '/server/rest/info?f=json'

test('what no service answers is an error record below "rest", a missing file elsewhere', async () => {
  const answer = await fetch(`${services}/server/rest/services/Nowhere/MapServer`)
  expect(answer.status).toBe(200)
  expect(await answer.json()).toMatchObject({ error: { code: 404 } })
  for (const path of [
    '/nothing.js',
    '/.git/config',
    '/..%2fpackage.json',
    '/assets/..%5c..%5cpackage.json',
  ]) {
    expect((await fetch(services + path)).status, path).toBeGreaterThanOrEqual(400)
  }
  expect(await rawStatus('/../package.json')).toBeGreaterThanOrEqual(400)
})

test('parameters of several megabytes come through in both kinds of form', async () => {
  const q = `trees OR ${randomBytes(2_000_000).toString('hex')}`
  for (const body of [new URLSearchParams({ q }), form({ q })]) {
    const answer = await fetch(`${services}/portal/sharing/rest/search`, { method: 'POST', body })
    const { query } = (await answer.json()) as { query: string }
    expect(query.length).toBe(q.length)
  }
})

test('every page may ask, but credentials are for trusted ones', async () => {
  const asked = async (origin: string) => {
    const { headers } = await fetch(services + info, { headers: { origin } })
    return [headers.get('access-control-allow-origin'), headers.get('access-control-allow-credentials')]
  }
  expect(await asked('https://elsewhere.example')).toEqual(['*', null])
  expect(await asked(services)).toEqual([services, 'true'])
})

test('switches disturb one answer and leave the rest alone', async () => {
  const whole = await (await fetch(services + info)).text()
  const get = (what: string, options?: RequestInit) => fetch(`${services}/switch/${what}${info}`, options)

  expect(await (await get('error:403')).json()).toMatchObject({ error: { code: 403 } })
  expect((await get('status:503')).status).toBe(503)
  expect(await (await get('html')).text()).toContain('<!doctype html>')
  expect(await (await get('cut')).text()).toBe(whole.slice(0, whole.length >> 1))
  expect(await (await get('wrong')).json()).toMatchObject({ error: { code: 400 } })
  expect((await get('status:503', { method: 'OPTIONS' })).status).toBe(204)
  await expect(get('never', { signal: AbortSignal.timeout(300) })).rejects.toThrow()

  const order: string[] = []
  const ask = async (name: string) => {
    await get('late:2000,0')
    order.push(name)
  }
  const first = ask('first')
  await new Promise((resolve) => setTimeout(resolve, 200))
  await Promise.all([first, ask('second')])
  expect(order).toEqual(['second', 'first'])
})

function form(fields: Record<string, string>): FormData {
  const data = new FormData()
  for (const [name, value] of Object.entries(fields)) data.append(name, value)
  return data
}

/** `fetch` tidies an address before it asks; this doesn't. */
function rawStatus(path: string): Promise<number | undefined> {
  const { hostname, port } = new URL(services)
  return new Promise((resolve, reject) => {
    request({ hostname, port, path }, (answer) => resolve(answer.resume().statusCode))
      .on('error', reject)
      .end()
  })
}
