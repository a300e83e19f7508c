import { setTimeout as wait } from 'node:timers/promises'
import { createCanvas } from '@napi-rs/canvas'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import startTestServices from '../tests/startTestServices'
import openImage, { readImageSize, withSharedPixelLimit } from './formats/openImage'
import readRaster from './formats/readRaster'
import hostile, { createOversizedPng, createTiff, lzwOf, post, zstandardOf } from './hostile.fixture'

// These tests use their own services, because their load makes the services refuse other requests.
let services: Awaited<ReturnType<typeof startTestServices>>
let workTimer: NodeJS.Timeout
beforeAll(async () => {
  services = await startTestServices()
  workTimer = setInterval(recordWorkTimes, 200)
})
afterAll(() => {
  clearInterval(workTimer)
  return services?.close()
})

/**
 * How long a simple query may take during a hostile request, in milliseconds on an idle machine. Without their limits,
 * the services would take longer, or crash.
 */
const maxResponseTime = 4000

/** How long the same small task took each time, in milliseconds. */
const workTimes: number[] = []
/** Measures how busy this machine is. This takes about 20 ms if it's idle. */
function recordWorkTimes() {
  for (let count = 0; count < 20; count++) {
    const start = performance.now()
    for (let text = ''; text.length < 100_000; ) text += Math.sqrt(text.length)
    workTimes.push(performance.now() - start)
  }
}

/** These send so much that other requests would be refused meanwhile, so they run alone. */
const runAlone = /forms that|at once/
/** These never reach the database, so they aren't repeated with a database server. */
const withoutDatabase =
  /forms that|one byte|at once|GeoTIFF|raster|columns|print|title|legend|feed|cars|list of widgets/

const relevant = process.env.DATABASE_URL ? hostile.filter(([name]) => !withoutDatabase.test(name)) : hostile

/** Makes each query different, because responses are cached. */
let queryCount = 0

// Several tests run at a time. If one blocks the services, others fail, too: run each alone (`-t`) to find the cause.
for (const [name, sendRequest, code] of relevant)
  test(`${name}: other requests stay fast`, { concurrent: !runAlone.test(name) }, () =>
    expectFastQueries(sendRequest, code),
  )

async function expectFastQueries(sendRequest: (typeof hostile)[number][1], code?: number) {
  const { url, accounts } = services
  const signIn = post('/portal/sharing/rest/generateToken', { ...accounts.publisher })
  const { token } = (await signIn(url)) as { token: string }
  let isPending = true
  const response = sendRequest(url, token).finally(() => (isPending = false))
  let slowest = 0
  const countBefore = workTimes.length
  recordWorkTimes()
  while (isPending) {
    const start = performance.now()
    await fetch(`${url}/server/rest/services/World/MapServer/0/query?f=json&objectIds=${++queryCount}`)
    slowest = Math.max(slowest, performance.now() - start)
    await wait(20)
  }
  const timesDuring = workTimes.slice(countBefore)
  const slowness = timesDuring.reduce((sum, time) => sum + time) / timesDuring.length / Math.min(...workTimes)
  const actualCode = (await response).error?.code
  // Any slow request may be refused while others wait, and on a fast machine, it may succeed.
  if (actualCode !== 503 && code !== 503) expect(actualCode).toBe(code)
  expect(slowest / slowness).toBeLessThan(maxResponseTime)
}

describe('an image is measured before it is opened', () => {
  test.each(['png', 'jpeg', 'webp', 'gif'] as const)('%s', async (format) => {
    const data = await createCanvas(300, 200).encode(format as 'png')
    expect(readImageSize(data)).toEqual([300, 200])
    expect(await openImage(data)).toMatchObject({ width: 300, height: 200 })
  })

  test("images that are too large, SVGs with too many references, and invalid files aren't opened", async () => {
    const frame = [0x2c, 5, 0, 0, 0, 0x20, 0x4e, 0x20, 0x4e, 0]
    const gif = Buffer.from([...Buffer.from('GIF89a'), 1, 0, 1, 0, 0, 0, 0, ...frame])
    expect(readImageSize(gif)).toEqual([20_005, 20_000])
    await expect(openImage(gif)).rejects.toThrow('too large')
    const createSvg = (parts: string) =>
      Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">${parts}</svg>`)
    expect(await openImage(createSvg('<path d="M0 0h9"/>'))).toMatchObject({ width: 9 })
    expect(await openImage(createSvg('<use href="#a"/>'.repeat(30)))).toBeUndefined()
    for (const text of ['', 'nonsense', '\x89PNG', '\xff\xd8\xff'])
      expect(await openImage(Buffer.from(text, 'latin1'))).toBeUndefined()
  })

  test('all images of one drawing share one limit', async () => {
    await withSharedPixelLimit(async () => {
      for (let count = 0; count < 3; count++) await openImage(createOversizedPng(7000))
      await expect(openImage(createOversizedPng(7000))).rejects.toThrow('too many')
    })
    await openImage(createOversizedPng(7000))
  })
})

test.each([
  ['without compression', {}],
  ['with LZW compression', { compression: 5, data: lzwOf(1000) }],
  ['with Zstandard compression', { compression: 50000, data: zstandardOf(1000) }],
  [
    'with PackBits compression',
    { compression: 32773, data: new Uint8Array(16).map((_, index) => (index % 2 ? 0 : 129)) },
  ],
])('a GeoTIFF %s is read', async (_, options) => {
  const { values, corner, wkid } = await readRaster('a.tif', createTiff(options))
  expect({ length: values.length, corner, wkid }).toEqual({
    length: 10_000,
    corner: [-10_770_000, 4_990_000],
    wkid: 3857,
  })
})
