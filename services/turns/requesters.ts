import { AsyncLocalStorage } from 'node:async_hooks'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import ServiceFault from '../ServiceFault'
import visitorOf from '../visitorOf'

declare module 'fastify' {
  interface FastifyContextConfig {
    /** Whether POST requests to this route only read data, as GET requests do. */
    onlyReads?: boolean
  }
}

/** The client that a database query or a drawing is for. */
export interface Requester {
  readonly isGone: boolean
  /** The visitor that gets turns in a `Queue`. */
  readonly visitor?: string
}

const requesters = new AsyncLocalStorage<Requester | undefined>()

/**
 * Keeps track of who each request is for, and whether they still wait for it: a map that the user moves no longer needs
 * many of its requests. Each sign-in is a separate visitor, because a whole office may share one IP address.
 */
export default function registerRequesters(
  server: FastifyInstance,
  signInOf: (request: FastifyRequest) => string | undefined,
) {
  // Wait until the form has been read. The context of an earlier hook would be lost.
  server.addHook('preHandler', (request, { raw }, done) => {
    const canCancel = request.method === 'GET' || request.routeOptions.config.onlyReads
    const requester = {
      visitor: signInOf(request) ?? visitorOf(request),
      get isGone() {
        // Work that continues after the response, such as a job, is still wanted.
        return !!canCancel && raw.destroyed && !raw.writableFinished
      },
    }
    runFor(requester, done)
  })
}

/** Runs a function, and everything that it starts, for a requester, or for everyone if there is none. */
export function runFor<T>(requester: Requester | undefined, run: () => T): T {
  return requesters.run(requester, run)
}

/** Runs a function in the current visitor's turns, and lets it finish even if the visitor has gone. */
export function runUncanceled<T>(run: () => T): T {
  return runFor({ visitor: currentRequester()?.visitor, isGone: false }, run)
}

export function currentRequester(): Requester | undefined {
  return requesters.getStore()
}

/** The error for work that is skipped because no one is waiting for it anymore. */
export class RequestAbandoned extends ServiceFault {
  constructor() {
    super(503, 'No one is waiting for this response anymore.')
  }
}
