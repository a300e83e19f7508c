import type { Socket } from 'node:net'
import type { FastifyInstance } from 'fastify'
import visitorOf from '../visitorOf'

/** Each connection needs memory and one of the process's file descriptors. */
const maxConnections = 5000
/** How many requests can be sent over one connection before the first response. Browsers wait for each response. */
const maxPipelined = 100

/** Keeps visitors from taking all connections or flooding one. Closing the services ends all connections. */
export default function registerConnections(server: FastifyInstance) {
  const visitors = new Map<string, Set<Socket>>()
  let count = 0
  server.server.on('connection', (socket: Socket) => {
    const visitor = visitorOf({ ip: socket.remoteAddress ?? '' })
    const sockets = visitors.get(visitor) ?? new Set()
    visitors.set(visitor, sockets.add(socket))
    count++
    socket.once('close', () => {
      if (sockets.delete(socket)) count--
      if (!sockets.size) visitors.delete(visitor)
    })
    if (count <= maxConnections) return
    // Close the oldest connection of the visitor who has the most.
    const largest = [...visitors.values()].reduce((a, b) => (b.size > a.size ? b : a))
    const [oldest] = largest
    largest.delete(oldest)
    count--
    oldest.destroy()
  })

  const pendingRequests = new WeakMap<Socket, number>()
  server.addHook('onRequest', (request, reply, done) => {
    const { socket } = request.raw
    const add = (change: number) => pendingRequests.set(socket, (pendingRequests.get(socket) ?? 0) + change)
    add(1)
    reply.raw.once('close', () => add(-1))
    if (pendingRequests.get(socket)! <= maxPipelined) return done()
    reply.hijack()
    socket.destroy()
  })

  server.addHook('preClose', async () => {
    // Give current responses a moment to finish. The server itself loses track of WebSockets, but waits for them.
    setTimeout(() => {
      for (const sockets of visitors.values()) for (const socket of sockets) socket.destroy()
    }, 3000).unref()
  })
}
