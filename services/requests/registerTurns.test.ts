import fastify from 'fastify'
import { expect, test } from 'vitest'
import registerTurns from './registerTurns'

test("one visitor's many requests don't delay other visitors", async () => {
  const server = fastify()
  registerTurns(server)
  const order: string[] = []
  server.get('/', async ({ ip }) => {
    const startedAt = performance.now()
    while (performance.now() - startedAt < 2);
    order.push(ip)
  })
  await server.ready()
  const sendFrom = (remoteAddress: string) => server.inject({ url: '/', remoteAddress })
  await Promise.all([...Array.from({ length: 60 }, () => sendFrom('192.0.2.1')), sendFrom('192.0.2.2')])
  expect(order).toHaveLength(61)
  expect(order.indexOf('192.0.2.2')).toBeLessThan(20)
})
