import type { FastifyRequest } from 'fastify'
import ServiceFault from '../ServiceFault'

const name = 'map-services'

/** Goes with whatever the services ask for somebody, here or elsewhere. */
export const relayed = { via: `1.1 ${name}` }

/** What asks others in its turn would have no end if it were asked so. */
export function refuseRelayed({ headers }: FastifyRequest) {
  if (headers.via?.includes(name))
    throw new ServiceFault(400, 'This address can’t be used by the services themselves.')
}
