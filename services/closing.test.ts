import { once } from 'node:events'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import createServer from './server'
import { readSettings } from './settings'
import { MemoryCounts } from './stores/Counts'

test('the server closes even if a client keeps its connection open', async () => {
  const server = await createServer(readSettings(null), tmpdir(), new MemoryCounts())
  // Like the connection of a web socket, which the server no longer counts as its own.
  server.server.on('upgrade', (_, socket) => socket.on('error', () => {}))
  await server.listen({ port: 0, host: 'localhost' })
  const { port } = server.server.address() as AddressInfo
  const socket = connect({ port, host: 'localhost', allowHalfOpen: true }).on('error', () => {})
  await once(socket, 'connect')
  const upgraded = once(server.server, 'upgrade')
  socket.write('GET / HTTP/1.1\r\nHost: localhost\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n')
  await upgraded
  await expect(server.close()).resolves.toBeUndefined()
  socket.destroy()
})
