import { expect, inject, test } from 'vitest'
import { WebSocket } from 'ws'
import { createStreets, toDegrees } from '../database/town'
import buses from './sources/buses'
import cars from './sources/cars'
import ploughs from './sources/ploughs'

const service = `${inject('services')}/server/rest/services/Buses/StreamServer`

interface Message {
  attributes?: Record<string, string | number>
  geometry?: { x: number; y: number }
  filter?: object
  error?: { code: number }
}

/** Listens until `isEnough` is true for the messages so far. */
async function listen(isEnough: (messages: Message[]) => boolean, ...requests: object[]): Promise<Message[]> {
  const { streamUrls } = (await (await fetch(`${service}?f=json`)).json()) as {
    streamUrls: { urls: string[] }[]
  }
  const socket = new WebSocket(`${streamUrls[0].urls[0]}/subscribe`)
  const messages: Message[] = []
  await new Promise<void>((resolve, reject) => {
    socket.on('error', reject)
    socket.on('open', () => {
      for (const request of requests) socket.send(JSON.stringify(request))
    })
    socket.on('message', (text) => {
      messages.push(JSON.parse(String(text)))
      if (isEnough(messages)) resolve()
    })
  })
  socket.close()
  return messages
}

test('listeners receive the location of each bus immediately, and then every second', async () => {
  const messages = await listen(({ length }) => length === 24 * 3)
  // The next round may start while the first one is being sent, so they can overlap.
  const countBuses = (batch: Message[]) => new Set(batch.map(({ attributes }) => attributes!.BUS)).size
  expect([countBuses(messages.slice(0, 48)), countBuses(messages.slice(24))]).toEqual([24, 24])
  const locations = new Set(messages.map(({ geometry }) => JSON.stringify(geometry)))
  // Some buses are at a stop.
  expect(locations.size).toBeGreaterThan(30)
})

test('listeners receive what matches their filter, and are told which filter applies', async () => {
  const where = "COLOR IN ('red', 'blue') AND OBSERVED > DATE '2020-01-01'"
  // North of the center, in web Mercator.
  const geometry = {
    xmin: -10_800_000,
    ymin: 4_985_800,
    xmax: -10_700_000,
    ymax: 5_100_000,
    spatialReference: { wkid: 102100 },
  }
  const responsesIn = (messages: Message[]) => messages.filter(({ filter }) => filter)
  const messages = await listen(
    (all) => responsesIn(all).length === 4 && all.length > all.findLastIndex(({ filter }) => filter) + 8,
    { filter: { where, geometry } },
    { filter: { where: 'COLOR = (' } },
    { filter: { where: 'NOWHERE = 1' } },
    {},
  )
  const [first, ...others] = responsesIn(messages)
  expect(first).toEqual({ filter: { where, geometry } })
  expect(others).toMatchObject([
    { filter: { where }, error: { code: 400 } },
    { filter: { where }, error: { code: 400 } },
    { filter: { where } },
  ])
  const received = messages.slice(messages.indexOf(first) + 1).filter(({ attributes }) => attributes)
  expect(received.length).toBeGreaterThan(0)
  for (const { attributes, geometry } of received) {
    expect(['red', 'blue']).toContain(attributes!.COLOR)
    expect(geometry!.y).toBeGreaterThan(40.81)
  }
})

test.each([
  ['buses', buses],
  ['snowplows', ploughs],
  ['cars', cars],
])('%s stay on the streets, and respect one-way streets', (_, stream) => {
  const townStreets = createStreets().map(({ from, to, oneWay }) => {
    const [[west, south], [east, north]] = [toDegrees(from[0], from[1]), toDegrees(to[0], to[1])]
    return { oneWay, isNorthSouth: from[0] === to[0], west, south, east, north }
  })
  const violations: unknown[] = []
  for (let time = 0; time < 3_600_000; time += 61_000)
    for (const { geometry, attributes } of stream.observe(time)) {
      const heading = Number(attributes.HEADING)
      const isNorthSouth = heading % 180 === 0
      const street = townStreets.find(
        (each) =>
          each.isNorthSouth === isNorthSouth &&
          Math.abs(isNorthSouth ? each.west - geometry.x : each.south - geometry.y) < 1e-6,
      )
      const direction = heading === 0 || heading === 90 ? 'forward' : 'backward'
      if (!street || (street.oneWay && street.oneWay !== direction))
        violations.push({ ...attributes, ...geometry })
    }
  expect(violations).toEqual([])
})

test("listening to a stream that doesn't exist is refused", async () => {
  const socket = new WebSocket(`${service.replace('http', 'ws').replace('Buses', 'Trains')}/subscribe`)
  const error = await new Promise<Error>((resolve) => socket.on('error', resolve))
  expect(error.message).toContain('404')
})
