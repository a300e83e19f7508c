import type { FastifyInstance } from 'fastify'
import { operation, originOf } from '../Endpoints'

/** Describes how to sign in to the servers and the portal. */
export default function registerInfo(server: FastifyInstance) {
  for (const place of ['/server/rest', '/demo/server/rest', '/portal/sharing/rest', '/portal/sharing']) {
    operation(server, `${place}/info`, (request) => ({
      currentVersion: 10.51,
      owningSystemUrl: `${originOf(request)}/portal`,
      authInfo: {
        isTokenBasedSecurity: true,
        tokenServicesUrl: `${originOf(request)}/portal/sharing/rest/generateToken`,
        shortLivedTokenValidity: 60,
      },
    }))
  }
}
