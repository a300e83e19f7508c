import type { FastifyRequest } from 'fastify'
import ServiceFault from '../ServiceFault'

const name = 'map-services'

/** A header for all requests that the services send on behalf of a user. */
export const viaHeader = { via: `1.1 ${name}` }

/** Refuses requests from the services themselves, because operations could call each other forever. */
export function refuseRelayed({ headers }: FastifyRequest) {
  if (headers.via?.includes(name))
    throw new ServiceFault(400, 'The services can’t request this URL themselves.')
}
