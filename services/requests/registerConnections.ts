import type { Socket } from 'node:net'
import type { FastifyInstance } from 'fastify'
import visitorOf from '../visitorOf'

/** Each takes one of the files that a process may have open, and some memory. */
const mostConnections = 5000
/** Requests that somebody sends over one connection before he has the answers; browsers wait for each. */
const mostAhead = 100

/** Nobody takes all connections, or asks over one without end; when the services close, they don't wait for any. */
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
    // Whoever has the most gives way, with the one that he has had for the longest.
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
    // Answers under way get a moment to end. The server itself forgets who asked for a web socket, and waits for them.
    setTimeout(() => {
      for (const own of visitors.values()) for (const socket of own) socket.destroy()
    }, 3000).unref()
  })
}
