import type { FastifyInstance } from 'fastify'
import visitorOf from '../visitorOf'

/** Milliseconds in which a visitor's requests can start before it's the others' turn. */
const timeSlice = 5

/**
 * Lets visitors take turns. One request only needs the main thread for a moment, but hundreds need seconds. So some of
 * a visitor's requests start, and the next ones wait until everyone else has had a turn.
 */
export default function registerTurns(server: FastifyInstance) {
  const visitors = new Map<string, { startedAt: number; waiting: (() => void)[] }>()
  const runNext = () => {
    for (const [visitor, slot] of visitors) {
      if (!slot.waiting.length) visitors.delete(visitor)
      slot.startedAt = performance.now()
      while (slot.waiting.length && performance.now() - slot.startedAt < timeSlice) slot.waiting.shift()!()
    }
    if (visitors.size) setImmediate(runNext)
  }
  server.addHook('preHandler', (request, _, done) => {
    const visitor = visitorOf(request)
    const slot = visitors.get(visitor)
    if (slot && (slot.waiting.length || performance.now() - slot.startedAt > timeSlice))
      return void slot.waiting.push(done)
    if (!visitors.size) setImmediate(runNext)
    if (!slot) visitors.set(visitor, { startedAt: performance.now(), waiting: [] })
    done()
  })
}
