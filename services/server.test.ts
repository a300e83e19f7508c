import { request } from 'node:http'
import { expect, inject, test } from 'vitest'

const services = inject('services')
const info = '/server/rest/info?f=json'

test('unknown URLs below "rest" return a JSON error, and others an error status', async () => {
  const response = await fetch(`${services}/server/rest/services/Nowhere/MapServer`)
  expect(response.status).toBe(200)
  expect(await response.json()).toMatchObject({ error: { code: 404 } })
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

test('each parameter can be as large as its purpose requires, in each kind of form', async () => {
  const postInAllFormats = async (path: string, fields: Record<string, string>) => {
    const bodies = [new URLSearchParams(fields), form(fields), JSON.stringify(fields)]
    const responses = bodies.map(async (body) => {
      const headers = typeof body === 'string' ? { 'content-type': 'application/json' } : undefined
      const response = await fetch(`${services}${path}`, { method: 'POST', body, headers })
      return (await response.json()) as { coordinates: number[][]; error?: object }
    })
    return Promise.all(responses)
  }
  const geometry = '/server/rest/services/Utilities/Geometry/GeometryServer/fromGeoCoordinateString'
  const strings = JSON.stringify(Array(50_000).fill('1° 30′ 0″ N, 2° 0′ 0″ E & more + “more”'))
  for (const { coordinates } of await postInAllFormats(geometry, {
    strings,
    conversionType: 'DMS',
    sr: '4326',
  })) {
    expect(coordinates).toHaveLength(50_000)
    expect(coordinates.at(-1)).toEqual([2, 1.5])
  }
  for (const { error } of await postInAllFormats('/portal/sharing/rest/search', { num: '1'.repeat(8001) }))
    expect(error).toMatchObject({
      code: 413,
      message: 'The parameter "num" can have up to 8,000 characters.',
    })
})

test('any page can send requests, but only trusted ones can send credentials', async () => {
  const getCorsHeaders = async (origin: string) => {
    const { headers } = await fetch(services + info, { headers: { origin } })
    return [headers.get('access-control-allow-origin'), headers.get('access-control-allow-credentials')]
  }
  expect(await getCorsHeaders('https://elsewhere.example')).toEqual(['*', null])
  expect(await getCorsHeaders(services)).toEqual([services, 'true'])
})

test('switches simulate failures only for URLs that contain them', async () => {
  const fullText = await (await fetch(services + info)).text()
  const get = (name: string, options?: RequestInit) => fetch(`${services}/switch/${name}${info}`, options)

  expect(await (await get('error:403')).json()).toMatchObject({ error: { code: 403 } })
  expect((await get('status:503')).status).toBe(503)
  expect(await (await get('html')).text()).toContain('<!doctype html>')
  expect(await (await get('cut')).text()).toBe(fullText.slice(0, fullText.length >> 1))
  expect(await (await get('wrong')).json()).toMatchObject({ error: { code: 400 } })
  expect((await get('status:503', { method: 'OPTIONS' })).status).toBe(204)
  await expect(get('never', { signal: AbortSignal.timeout(300) })).rejects.toThrow()

  const order: string[] = []
  const fetchDelayed = async (name: string) => {
    await get('late:2000,0')
    order.push(name)
  }
  const first = fetchDelayed('first')
  await new Promise((resolve) => setTimeout(resolve, 200))
  await Promise.all([first, fetchDelayed('second')])
  expect(order).toEqual(['second', 'first'])
})

function form(fields: Record<string, string>): FormData {
  const data = new FormData()
  for (const [name, value] of Object.entries(fields)) data.append(name, value)
  return data
}

/** Unlike `fetch`, this doesn't normalize the URL. */
function rawStatus(path: string): Promise<number | undefined> {
  const { hostname, port } = new URL(services)
  return new Promise((resolve, reject) => {
    request({ hostname, port, path }, (response) => resolve(response.resume().statusCode))
      .on('error', reject)
      .end()
  })
}
