import { AsyncLocalStorage } from 'node:async_hooks'
import type { FastifyInstance } from 'fastify'
import ServiceFault from '../ServiceFault'

/** For whom a statement runs or a picture is drawn. */
export interface Asker {
  readonly isGone: boolean
}

const askers = new AsyncLocalStorage<Asker | undefined>()

/** Notes who stops waiting: a map that is moved on asks for much that it doesn't want any more. */
export default function registerAskers(server: FastifyInstance) {
  server.addHook('onRequest', (request, reply, done) => {
    if (request.method !== 'GET') return done()
    const asker = { isGone: false }
    reply.raw.once('close', () => {
      // What goes on after an answer, a job for one, is still wanted.
      asker.isGone = !reply.raw.writableFinished
    })
    askFor(asker, done)
  })
}

/** What is asked in the course of `run` is asked for this one; for everybody, where there is none. */
export function askFor<T>(asker: Asker | undefined, run: () => T): T {
  return askers.run(asker, run)
}

export function currentAsker(): Asker | undefined {
  return askers.getStore()
}

/** What is left undone since nobody waits for it any more. */
export class Unwanted extends ServiceFault {
  constructor() {
    super(503, 'Nobody waits for this answer any more.')
  }
}
