import { setTimeout as wait } from 'node:timers/promises'
import { createCanvas } from '@napi-rs/canvas'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import ownServices from '../tests/ownServices'
import openPicture, { sharingRoom, sidesOf } from './formats/openPicture'
import readRaster from './formats/readRaster'
import hostile, { claimingSides, lzwOf, post, tiffOf, zstandardOf } from './hostile.fixture'

// Others would be refused beside these, since so much is on its way.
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

/** Milliseconds on a machine with nothing else to do. Without their limits, the services take longer, or end. */
const patience = 4000

/** Milliseconds that the same small piece of work took each time. */
const pieces: number[] = []
/** Works for some 20 ms, of which a busy machine makes more. */
function work() {
  for (let count = 0; count < 20; count++) {
    const start = performance.now()
    for (let text = ''; text.length < 100_000; ) text += Math.sqrt(text.length)
    pieces.push(performance.now() - start)
  }
}

/** So much is on its way with these that others would be refused beside them. */
const filling = /forms that|at one stroke/
/** Nothing of these gets as far as the database: they say nothing of a server's. */
const elsewhere =
  /forms that|one byte|at one stroke|GeoTIFF|raster|columns|print|title|legend|feed|cars|what tools/

const reaching = process.env.DATABASE_URL ? hostile.filter(([name]) => !elsewhere.test(name)) : hostile

/** Each question is a new one: what was answered before is kept. */
let questions = 0

// Several at a time. Where one holds up everybody, those beside it fail as well: by itself (`-t`) each tells who it was.
for (const [name, ask, code] of reaching)
  test(`${name} holds up nobody`, { concurrent: !filling.test(name) }, () => holdsUpNobody(ask, code))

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
  // Whatever takes long may be refused for that while others wait; a quick machine may answer.
  if (found !== 503 && code !== 503) expect(found).toBe(code)
  expect(longest / slowness).toBeLessThan(patience)
}

describe('a picture is measured before it is opened', () => {
  test.each(['png', 'jpeg', 'webp', 'gif'] as const)('%s', async (format) => {
    const data = await createCanvas(300, 200).encode(format as 'png')
    expect(sidesOf(data)).toEqual([300, 200])
    expect(await openPicture(data)).toMatchObject({ width: 300, height: 200 })
  })

  test('one that reaches beyond its sides, one of endless parts, and what is none', async () => {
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

  test('all of one drawing share their room', async () => {
    await sharingRoom(async () => {
      for (let count = 0; count < 3; count++) await openPicture(claimingSides(7000))
      await expect(openPicture(claimingSides(7000))).rejects.toThrow('too many')
    })
    await openPicture(claimingSides(7000))
  })
})

test.each([
  ['unpacked', {}],
  ['packed by LZW', { packing: 5, data: lzwOf(1000) }],
  ['packed by Zstandard', { packing: 50000, data: zstandardOf(1000) }],
  ['packed by runs', { packing: 32773, data: new Uint8Array(16).map((_, index) => (index % 2 ? 0 : 129)) }],
])('a GeoTIFF %s is read', async (_, wish) => {
  const { values, corner, wkid } = await readRaster('a.tif', tiffOf(wish))
  expect({ length: values.length, corner, wkid }).toEqual({
    length: 10_000,
    corner: [-10_770_000, 4_990_000],
    wkid: 3857,
  })
})
