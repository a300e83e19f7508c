import { setTimeout as wait } from 'node:timers/promises'
import { createCanvas } from '@napi-rs/canvas'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import ownServices from '../tests/ownServices'
import openPicture, { sharingRoom, sidesOf } from './formats/openPicture'
import readRaster from './formats/readRaster'
import hostile, { claimingSides, lzwOf, post, tiffOf, zstandardOf } from './hostile.fixture'

// These tests use their own services, because their load makes the services refuse other requests.
let services: Awaited<ReturnType<typeof ownServices>>
let working: NodeJS.Timeout
beforeAll(async () => {
  services = await ownServices()
  working = setInterval(work, 200)
})
afterAll(() => {
  clearInterval(working)
  return services?.close()
})

/**
 * How long a simple query may take during a hostile request, in milliseconds on an idle machine. Without their limits,
 * the services would take longer, or crash.
 */
const patience = 4000

/** How long the same small task took each time, in milliseconds. */
const pieces: number[] = []
/** Takes about 20 ms, or longer on a busy machine. */
function work() {
  for (let count = 0; count < 20; count++) {
    const start = performance.now()
    for (let text = ''; text.length < 100_000; ) text += Math.sqrt(text.length)
    pieces.push(performance.now() - start)
  }
}

/** These send so much that other requests would be refused meanwhile, so they run alone. */
const filling = /forms that|at one stroke/
/** These never reach the database, so they aren't repeated with a database server. */
const elsewhere =
  /forms that|one byte|at one stroke|GeoTIFF|raster|columns|print|title|legend|feed|cars|what tools/

const reaching = process.env.DATABASE_URL ? hostile.filter(([name]) => !elsewhere.test(name)) : hostile

/** Makes each query different, because responses are cached. */
let questions = 0

// Several tests run at a time. If one blocks the services, others fail, too: run each alone (`-t`) to find the cause.
for (const [name, ask, code] of reaching)
  test(`${name}: other requests stay fast`, { concurrent: !filling.test(name) }, () =>
    holdsUpNobody(ask, code),
  )

async function holdsUpNobody(ask: (typeof hostile)[number][1], code?: number) {
  const { address, accounts } = services
  const signIn = post('/portal/sharing/rest/generateToken', { ...accounts.publisher })
  const { token } = (await signIn(address)) as { token: string }
  let isAsking = true
  const asked = ask(address, token).finally(() => (isAsking = false))
  let longest = 0
  const before = pieces.length
  work()
  while (isAsking) {
    const start = performance.now()
    await fetch(`${address}/server/rest/services/World/MapServer/0/query?f=json&objectIds=${++questions}`)
    longest = Math.max(longest, performance.now() - start)
    await wait(20)
  }
  const during = pieces.slice(before)
  const slowness = during.reduce((sum, time) => sum + time) / during.length / Math.min(...pieces)
  const found = (await asked).error?.code
  // Any slow request may be refused while others wait, and on a fast machine, it may succeed.
  if (found !== 503 && code !== 503) expect(found).toBe(code)
  expect(longest / slowness).toBeLessThan(patience)
}

describe('an image is measured before it is opened', () => {
  test.each(['png', 'jpeg', 'webp', 'gif'] as const)('%s', async (format) => {
    const data = await createCanvas(300, 200).encode(format as 'png')
    expect(sidesOf(data)).toEqual([300, 200])
    expect(await openPicture(data)).toMatchObject({ width: 300, height: 200 })
  })

  test("images that are too large, SVGs with too many references, and invalid files aren't opened", async () => {
    const frame = [0x2c, 5, 0, 0, 0, 0x20, 0x4e, 0x20, 0x4e, 0]
    const gif = Buffer.from([...Buffer.from('GIF89a'), 1, 0, 1, 0, 0, 0, 0, ...frame])
    expect(sidesOf(gif)).toEqual([20_005, 20_000])
    await expect(openPicture(gif)).rejects.toThrow('too large')
    const drawing = (parts: string) =>
      Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">${parts}</svg>`)
    expect(await openPicture(drawing('<path d="M0 0h9"/>'))).toMatchObject({ width: 9 })
    expect(await openPicture(drawing('<use href="#a"/>'.repeat(30)))).toBeUndefined()
    for (const text of ['', 'nonsense', '\x89PNG', '\xff\xd8\xff'])
      expect(await openPicture(Buffer.from(text, 'latin1'))).toBeUndefined()
  })

  test('all images of one drawing share one limit', async () => {
    await sharingRoom(async () => {
      for (let count = 0; count < 3; count++) await openPicture(claimingSides(7000))
      await expect(openPicture(claimingSides(7000))).rejects.toThrow('too many')
    })
    await openPicture(claimingSides(7000))
  })
})

test.each([
  ['without compression', {}],
  ['with LZW compression', { packing: 5, data: lzwOf(1000) }],
  ['with Zstandard compression', { packing: 50000, data: zstandardOf(1000) }],
  [
    'with PackBits compression',
    { packing: 32773, data: new Uint8Array(16).map((_, index) => (index % 2 ? 0 : 129)) },
  ],
])('a GeoTIFF %s is read', async (_, wish) => {
  const { values, corner, wkid } = await readRaster('a.tif', tiffOf(wish))
  expect({ length: values.length, corner, wkid }).toEqual({
    length: 10_000,
    corner: [-10_770_000, 4_990_000],
    wkid: 3857,
  })
})
