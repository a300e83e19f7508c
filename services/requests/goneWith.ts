import type { FastifyReply } from 'fastify'
import ServiceFault from '../ServiceFault'

/** Whoever goes away doesn't want the answer any more. */
export default function goneWith(reply: FastifyReply): AbortSignal {
  const stopper = new AbortController()
  reply.raw.once('close', () => {
    if (!reply.raw.writableEnded) stopper.abort(new ServiceFault(400, 'Nobody waits for the answer.'))
  })
  return stopper.signal
}
