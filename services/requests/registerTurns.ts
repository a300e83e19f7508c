import type { FastifyInstance } from 'fastify'
import visitorOf from '../visitorOf'

/** Milliseconds in which a visitor's requests begin before the others have their turn. */
const few = 5

/**
 * What a request needs in the main thread takes a moment, and hundreds of them take seconds. So some of a visitor's
 * begin, and the next ones when everybody else has had a turn.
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
