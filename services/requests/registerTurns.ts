import type { FastifyInstance } from 'fastify'
import visitorOf from '../visitorOf'

/** Milliseconds in which a visitor's requests can start before it's the others' turn. */
const few = 5

/**
 * Lets visitors take turns. One request only needs the main thread for a moment, but hundreds need seconds. So some of
 * a visitor's requests start, and the next ones wait until everyone else has had a turn.
 */
export default function registerTurns(server: FastifyInstance) {
  const visitors = new Map<string, { since: number; waiting: (() => void)[] }>()
  const goOn = () => {
    for (const [visitor, turn] of visitors) {
      if (!turn.waiting.length) visitors.delete(visitor)
      turn.since = performance.now()
      while (turn.waiting.length && performance.now() - turn.since < few) turn.waiting.shift()!()
    }
    if (visitors.size) setImmediate(goOn)
  }
  server.addHook('preHandler', (request, _, done) => {
    const visitor = visitorOf(request)
    const turn = visitors.get(visitor)
    if (turn && (turn.waiting.length || performance.now() - turn.since > few))
      return void turn.waiting.push(done)
    if (!visitors.size) setImmediate(goOn)
    if (!turn) visitors.set(visitor, { since: performance.now(), waiting: [] })
    done()
  })
}
