import { expect, inject, test } from 'vitest'
import { WebSocket } from 'ws'

const service = `${inject('services')}/server/rest/services/Buses/StreamServer`

test('tells listeners at once, and then every second, where each bus is', async () => {
  const { streamUrls, timeInfo } = (await (await fetch(`${service}?f=json`)).json()) as {
    streamUrls: { urls: string[] }[]
    timeInfo: { trackIdField: string }
  }
  const socket = new WebSocket(`${streamUrls[0].urls[0]}/subscribe`)
  const places = new Map<string, string[]>()
  await new Promise<void>((resolve, reject) => {
    socket.on('error', reject)
    socket.on('message', (text) => {
      const { attributes, geometry } = JSON.parse(String(text))
      const bus = attributes[timeInfo.trackIdField]
      places.set(bus, [...(places.get(bus) ?? []), `${geometry.x} ${geometry.y}`])
      if (places.size === 24 && [...places.values()].every(({ length }) => length === 2)) resolve()
    })
  })
  socket.close()
  expect([...places.values()].every(([first, second]) => first !== second)).toBe(true)
})

test('turns away who asks for a stream that is not there', async () => {
  const socket = new WebSocket(`${service.replace('http', 'ws').replace('Buses', 'Trains')}/subscribe`)
  const error = await new Promise<Error>((resolve) => socket.on('error', resolve))
  expect(error.message).toContain('404')
})
