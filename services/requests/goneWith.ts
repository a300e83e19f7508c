import type { FastifyReply } from 'fastify'
import ServiceFault from '../ServiceFault'

/** A signal that aborts when the client disconnects before the response is complete. */
export default function goneWith(reply: FastifyReply): AbortSignal {
  const stopper = new AbortController()
  reply.raw.once('close', () => {
    if (!reply.raw.writableEnded) stopper.abort(new ServiceFault(400, 'The client has disconnected.'))
  })
  return stopper.signal
}
