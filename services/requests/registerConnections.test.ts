import { once } from 'node:events'
import { type AddressInfo, connect } from 'node:net'
import { text } from 'node:stream/consumers'
import fastify from 'fastify'
import { expect, test } from 'vitest'
import registerConnections from './registerConnections'

test('a proxy can pipeline many requests over one connection, but not without limit', async () => {
  const server = fastify()
  registerConnections(server)
  server.get('/', async () => 'found')
  await server.listen({ port: 0, host: '127.0.0.1' })
  const { port } = server.server.address() as AddressInfo
  const requestText = (count: number, headers = '') =>
    `GET / HTTP/1.1\r\nHost: a\r\n${headers}\r\n`.repeat(count)

  const proxy = connect(port, '127.0.0.1')
  for (let round = 0; round < 5; round++) {
    proxy.write(requestText(60))
    for (let found = 0; found < 60; ) {
      const [data] = (await once(proxy, 'data')) as [Buffer]
      found += String(data).split('found').length - 1
    }
  }
  proxy.end()

  const flood = connect(port, '127.0.0.1')
  flood.write(requestText(5000))
  expect((await text(flood).catch(() => '')).split('found').length).toBeLessThan(1000)
  await server.close()
})
