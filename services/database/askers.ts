import { AsyncLocalStorage } from 'node:async_hooks'
import type { FastifyInstance } from 'fastify'

/** For whom a statement runs. */
interface Asker {
  isGone: boolean
}

const askers = new AsyncLocalStorage<Asker>()

/** Notes who stops waiting: a map that is moved on asks for much that it doesn't want any more. */
export default function registerAskers(server: FastifyInstance) {
  server.addHook('onRequest', (request, reply, done) => {
    if (request.method !== 'GET') return done()
    const asker: Asker = { isGone: false }
    reply.raw.once('close', () => {
      asker.isGone = true
    })
    askFor(asker, done)
  })
}

/** What is asked of the database in the course of `run` is asked for this one. */
export function askFor<T>(asker: Asker, run: () => T): T {
  return askers.run(asker, run)
}

export function currentAsker(): Asker | undefined {
  return askers.getStore()
}
