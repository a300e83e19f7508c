import { randomBytes } from 'node:crypto'
import { connect } from 'node:net'
import { expect, inject, test } from 'vitest'
import Users from './portal/Users'
import { readSettings } from './settings'
import { MemoryCounts } from './stores/Counts'

const services = inject('services')
const world = '/server/rest/services/World/MapServer'
const geometry = '/server/rest/services/Utilities/Geometry/GeometryServer'
const geocoder = '/server/rest/services/World/GeocodeServer'
const line = [
  {
    paths: [
      [0, 0],
      [1e7, 1e7],
    ].map((point) => [point, [5, 5]]),
  },
]
const symbol = { type: 'corvaneSMS', color: [0, 0, 0, 255], size: -5 }
const drawingInfo = { renderer: { type: 'simple', symbol } }

async function post(path: string, body: string | URLSearchParams | FormData, type?: string) {
  const headers = type ? { 'content-type': type } : undefined
  const response = await fetch(services + path, { method: 'POST', body, headers })
  return (await response.json()) as { error?: { code: number; message: string } }
}

test.each<[string, Record<string, string | object>]>([
  [`${world}/0/query`, { where: `${'('.repeat(40_000)}POPULATION > 1` }],
  [`${world}/0/query`, { where: `${Array(5000).fill('POPULATION').join('+')} > 1` }],
  [`${world}/0/query`, { where: `${'UPPER('.repeat(10_000)}NAME` }],
  [`${world}/0/query`, { geometry: { rings: 'none' } }],
  [`${world}/0/query`, { geometry: { rings: [1, 2] } }],
  [`${world}/0/query`, { geometry: { xmin: null, ymin: 0, xmax: 1, ymax: 1 } }],
  [`${world}/0/query`, { outStatistics: [null] }],
  [`${world}/0/query`, { outSR: '0' }],
  [`${world}/0/query`, { outSR: { wkt: {} } }],
  [
    `${world}/0/generateRenderer`,
    {
      classificationDef: {
        type: 'classBreaksDef',
        classificationField: 'POPULATION',
        classificationMethod: 'corvaneClassifyStandardDeviation',
        standardDeviationInterval: 1e-9,
      },
    },
  ],
  [`${world}/dynamicLayer/generateRenderer`, { layer: { source: { mapLayerId: 99 } } }],
  [`${world}/export`, { bbox: '-1e300,-1e300,1e300,1e300' }],
  [`${world}/export`, { bbox: '0,0,1e6,1e6', dpi: '1e9' }],
  [`${world}/export`, { bbox: '0,0,1e6,1e6', layerDefs: { 0: 'POPULATION > 1) OR (1=1' } }],
  [`${world}/export`, { bbox: '0,0,1e7,1e7', dynamicLayers: [{ id: 0, drawingInfo }] }],
  [`${world}/identify`, { geometry: '0,0', mapExtent: '0,0,1,1', maxAllowableOffset: '-1' }],
  [`${world}/0/query`, { where: '1=1', maxAllowableOffset: '-1' }],
  [`${geocoder}/suggest`, { text: 'Oslo', searchExtent: '0' }],
  [`${geocoder}/suggest`, { text: 'Oslo', countryCode: 'N'.repeat(5000) }],
  ['/server/rest/services/Transportation/Route/NAServer/Route_World/solve', { stops: '1e308,0;0,0' }],
  [`${geometry}/densify`, { geometries: line, sr: '102100', maxSegmentLength: '1e-6' }],
  [`${geometry}/union`, { geometries: { geometries: {} }, sr: '102100' }],
])('%s refuses requests that it can’t process', async (path, parameters) => {
  const texts = Object.entries(parameters).map(([name, value]): [string, string] => [
    name,
    typeof value === 'string' ? value : JSON.stringify(value),
  ])
  expect(await post(path, new URLSearchParams(texts))).toMatchObject({ error: { code: 400 } })
})

test('a form with a million fields is refused', async () => {
  const form = Array.from({ length: 1_000_000 }, (_, index) => `a${index}=1`).join('&')
  const type = 'application/x-www-form-urlencoded'
  expect(await post(`${world}/0/query`, form, type)).toMatchObject({ error: { code: 400 } })
})

test('a JSON body works like a form', async () => {
  const query = (parameters: object) =>
    post(`${world}/0/query`, JSON.stringify(parameters), 'application/json')
  expect(await query({ objectIds: [1, 2], returnCountOnly: true })).toEqual({ count: 2 })
  expect(await query({ where: { NAME: 'Oslo' } })).toMatchObject({ error: { code: 400 } })
})

test('a form that is too large is refused', async () => {
  const form = new FormData()
  for (let part = 0; part < 9; part++) form.append('file', new Blob([Buffer.alloc(8 * 1024 * 1024)]), 'a')
  expect(await post('/portal/sharing/rest/search', form)).toMatchObject({ error: { code: 413 } })
})

const rawGet = (url: string, host = 'localhost') => `GET ${url} HTTP/1.1\r\nHost: ${host}`
const rawPost = (type: string, body: string) =>
  `POST ${world}/0/query HTTP/1.1\r\nHost: localhost\r\nContent-Type: ${type}\r\nContent-Length: ${Buffer.byteLength(body)}\r\nConnection: close\r\n\r\n${body}`

test.each([
  ['a URL with an incomplete escape sequence', rawGet('/server/rest/services/%ZZ/MapServer')],
  ['a host name with a quotation mark', rawGet(world, 'a"b')],
  ['a request without a host', `GET ${world} HTTP/1.1`],
  ['a request without a method', 'nonsense'],
  [
    'a truncated form',
    rawPost('multipart/form-data; boundary=a', '--a\r\nContent-Disposition: form-data; name="f"\r\n\r\nj'),
  ],
  ['a form with an unsupported content type', rawPost('application/xml', '<where/>')],
  ['incomplete JSON', rawPost('application/json', '{"where":')],
  ['deeply nested JSON', rawPost('application/json', `{"where":${'['.repeat(50_000)}${']'.repeat(50_000)}}`)],
])('%s gets a JSON error in response', async (_, request) => {
  const text = request.includes('\r\n\r\n') ? request : `${request}\r\nConnection: close\r\n\r\n`
  const response = await sendRaw(text)
  expect(JSON.parse(response.slice(response.indexOf('\r\n\r\n')))).toEqual({
    error: { code: 400, message: expect.any(String), details: expect.any(Array) },
  })
})

test.each<[string, Record<string, string>]>([
  [`${world}/0/query`, { text: 'a\0b' }],
  [`${world}/identify`, { geometry: '0,0', mapExtent: '0,0,1,1', tolerance: '1e999' }],
])('%s refuses values that the database can’t store', async (path, parameters) => {
  expect(await post(path, new URLSearchParams(parameters))).toMatchObject({ error: { code: 400 } })
})

test('names that every JavaScript object has, such as "constructor", are ordinary names', async () => {
  const search = new URLSearchParams({ SingleLine: 'constructor' })
  expect(await post(`${geocoder}/findAddressCandidates`, search)).toHaveProperty('candidates')
  const form = new FormData()
  form.append('filetype', 'csv')
  form.append('file', new Blob(['lat,lon,__proto__,constructor\n1,2,3,4']), 'a.csv')
  const response = await post('/portal/sharing/rest/content/features/generate', form)
  expect(JSON.stringify(response)).toContain('"proto":3,"constructor":4')
})

test("finding nothing isn't an error", async () => {
  const search = new URLSearchParams({ searchText: 'Oslo', searchFields: 'NOWHERE', layers: '0' })
  expect(await post(`${world}/find`, search)).toEqual({ results: [] })
  expect(await post(`${world}/legend`, new URLSearchParams({ size: '1' }))).toHaveProperty('layers')
})

function sendRaw(text: string): Promise<string> {
  return new Promise((resolve, reject) => {
    let response = ''
    const socket = connect(Number(new URL(services).port), 'localhost', () => socket.write(text))
    socket.on('data', (data) => (response += data)).on('end', () => resolve(response))
    socket.on('error', reject)
  })
}

test('an invalid URL for a web socket only ends that connection', async () => {
  for (const path of ['//', '/server/rest/services/%ZZ/StreamServer/subscribe']) {
    const status = await new Promise<string>((resolve, reject) => {
      const socket = connect(Number(new URL(services).port), 'localhost', () => {
        const key = randomBytes(16).toString('base64')
        socket.write(
          `GET ${path} HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Key: ${key}\r\n\r\n`,
        )
      })
      socket.on('data', (data) => resolve(data.toString().split('\r\n')[0])).on('error', reject)
    })
    expect(status).toBe('HTTP/1.1 404 Not Found')
  }
})

test('after ten wrong passwords, a visitor has to wait, but others don’t', async () => {
  const settings = readSettings(null)
  const users = new Users(settings, new MemoryCounts())
  const { username, password } = settings.accounts.viewer
  for (let guess = 0; guess < 10; guess++)
    expect(await users.authenticate(username, 'guess', 'a')).toBe('wrong')
  expect(await users.authenticate(username, password, 'a')).toBe('tooMany')
  expect(await users.authenticate(username, password, 'b')).toMatchObject({ username })
})
