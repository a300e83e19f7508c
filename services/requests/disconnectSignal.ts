import type { FastifyReply } from 'fastify'
import ServiceFault from '../ServiceFault'

/** A signal that aborts when the client disconnects before the response is complete. */
export default function disconnectSignal(reply: FastifyReply): AbortSignal {
  const controller = new AbortController()
  reply.raw.once('close', () => {
    if (!reply.raw.writableEnded) controller.abort(new ServiceFault(400, 'The client has disconnected.'))
  })
  return controller.signal
}
