import type { Socket } from 'node:net'
import type { FastifyInstance } from 'fastify'
import visitorOf from '../visitorOf'

/** Each connection needs memory and one of the process's file descriptors. */
const mostConnections = 5000
/** How many requests can be sent over one connection before the first response. Browsers wait for each response. */
const mostAhead = 100

/** Keeps visitors from taking all connections or flooding one. Closing the services ends all connections. */
export default function registerConnections(server: FastifyInstance) {
  const visitors = new Map<string, Set<Socket>>()
  let count = 0
  server.server.on('connection', (socket: Socket) => {
    const visitor = visitorOf({ ip: socket.remoteAddress ?? '' })
    const own = visitors.get(visitor) ?? new Set()
    visitors.set(visitor, own.add(socket))
    count++
    socket.once('close', () => {
      if (own.delete(socket)) count--
      if (!own.size) visitors.delete(visitor)
    })
    if (count <= mostConnections) return
    // Close the oldest connection of the visitor who has the most.
    const most = [...visitors.values()].reduce((a, b) => (b.size > a.size ? b : a))
    const [oldest] = most
    most.delete(oldest)
    count--
    oldest.destroy()
  })

  const unanswered = new WeakMap<Socket, number>()
  server.addHook('onRequest', (request, reply, done) => {
    const { socket } = request.raw
    const add = (change: number) => unanswered.set(socket, (unanswered.get(socket) ?? 0) + change)
    add(1)
    reply.raw.once('close', () => add(-1))
    if (unanswered.get(socket)! <= mostAhead) return done()
    reply.hijack()
    socket.destroy()
  })

  server.addHook('preClose', async () => {
    // Give current responses a moment to finish. The server itself loses track of WebSockets, but waits for them.
    setTimeout(() => {
      for (const own of visitors.values()) for (const socket of own) socket.destroy()
    }, 3000).unref()
  })
}
