import fastify from 'fastify'
import { expect, inject, test } from 'vitest'
import type { Context } from '../Endpoints'
import conditions from './conditions'
import endpoints from './endpoints'
import report from './report'
import weatherAt from './weatherAt'

const service = `${inject('services')}/server/rest/weather?f=json`

async function getWeather(location: string): Promise<ReturnType<typeof report>> {
  return (await fetch(`${service}&q=${location}`)).json() as Promise<ReturnType<typeof report>>
}

test('a location has current weather and a forecast for five days', async () => {
  const { data } = await getWeather('40.8136,-96.7026')
  const now = data.current_condition[0]!
  expect(now.localObsDateTime).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d (AM|PM)$/)
  expect([now.winddir16Point, now.windspeedMiles, now.temp_F].join()).toMatch(/^[NESW]{1,3},\d+,-?\d+$/)
  expect(data.weather).toHaveLength(5)
  for (const { tempMaxF, mintempF } of data.weather)
    expect(Number(tempMaxF)).toBeGreaterThan(Number(mintempF))
  // 263.2974 is the same longitude, plus 360 degrees.
  expect((await getWeather('40.8136,263.2974')).data.weather).toEqual(data.weather)
})

test.each(['', '91,0', 'here', '1,2,3', ',', '5,'])('"%s" is rejected as a location', async (location) => {
  expect(await getWeather(location)).toMatchObject({ error: { code: 400 } })
})

test('the time is local, and the weather stays the same for an hour', () => {
  const conditionAt = (longitude: number, minute: number) =>
    report(50, longitude, Date.UTC(2026, 4, 1, 12, minute)).data.current_condition[0]
  expect([0, 15, -180].map((longitude) => conditionAt(longitude, 5)?.localObsDateTime)).toEqual([
    '2026-05-01 12:05 PM',
    '2026-05-01 01:05 PM',
    '2026-05-01 12:05 AM',
  ])
  expect({ ...conditionAt(15, 0), localObsDateTime: '' }).toEqual({
    ...conditionAt(15, 59),
    localObsDateTime: '',
  })
})

test('every weather condition occurs somewhere in a year, and snow only where it is cold', () => {
  const seen = new Set<string>()
  for (let day = 0; day < 365; day++)
    for (let latitude = -70; latitude <= 70; latitude += 5)
      for (let longitude = -180; longitude < 180; longitude += 15) {
        const { code, fahrenheit } = weatherAt(latitude, longitude, Date.UTC(2026, 0, day, day % 24))
        seen.add(code)
        if (code in conditions.snow && fahrenheit > 32) throw new Error(`Snow at ${fahrenheit} degrees`)
      }
  expect([...seen].sort()).toEqual(Object.values(conditions).flatMap(Object.keys).sort())
})

test('a weather service in the settings is used, and its key is never revealed', async () => {
  const weatherServer = fastify()
  weatherServer.get('/', ({ query }, reply) => {
    const { key, q } = query as Record<string, string>
    return q === '1,2' ? { data: { key: key === 'secret' } } : reply.code(500).send(key)
  })
  const weatherService = `${await weatherServer.listen({ port: 0 })}/?key=secret`
  const server = fastify()
  await endpoints(server, { settings: { weatherService } } as Context)
  const read = async (q: string) => (await server.inject(`/server/rest/weather?q=${q}`)).body
  expect(await read('1,2')).toBe('{"data":{"key":true}}')
  expect(await read('3,4')).toMatch(/^(?!.*secret).*isn’t responding/)
  await weatherServer.close()
  expect(await read('1,2')).toMatch(/^(?!.*secret).*isn’t responding/)
})
