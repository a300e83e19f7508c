import { AsyncLocalStorage } from 'node:async_hooks'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import ServiceFault from '../ServiceFault'
import visitorOf from '../visitorOf'

declare module 'fastify' {
  interface FastifyContextConfig {
    /** Whether a posted form changes nothing there either. */
    onlyReads?: boolean
  }
}

/** For whom a statement runs or a picture is drawn. */
export interface Requester {
  readonly isGone: boolean
  /** Who takes turns with others. */
  readonly visitor?: string
}

const requesters = new AsyncLocalStorage<Requester | undefined>()

/**
 * Notes who stops waiting: a map that is moved on asks for much that it doesn't want any more. Whoever is signed in is
 * a person of his own, though a whole office may have one address.
 */
export default function registerRequesters(
  server: FastifyInstance,
  signInOf: (request: FastifyRequest) => string | undefined,
) {
  // Not before the form is read: what happens then isn't in the course of the request.
  server.addHook('preHandler', (request, { raw }, done) => {
    const mayGo = request.method === 'GET' || request.routeOptions.config.onlyReads
    const requester = {
      visitor: signInOf(request) ?? visitorOf(request),
      get isGone() {
        // What goes on after an answer, a job for one, is still wanted.
        return !!mayGo && raw.destroyed && !raw.writableFinished
      },
    }
    runFor(requester, done)
  })
}

/** What is asked in the course of `run` is asked for this one; for everybody, where there is none. */
export function runFor<T>(requester: Requester | undefined, run: () => T): T {
  return requesters.run(requester, run)
}

/** What is asked in the course of `run` takes its turn as this visitor's, and is done even if he has gone. */
export function runUncancelled<T>(run: () => T): T {
  return runFor({ visitor: currentRequester()?.visitor, isGone: false }, run)
}

export function currentRequester(): Requester | undefined {
  return requesters.getStore()
}

/** What is left undone since nobody waits for it any more. */
export class RequestAbandoned extends ServiceFault {
  constructor() {
    super(503, 'Nobody waits for this answer any more.')
  }
}
