import type { FastifyInstance } from 'fastify'
import { originOf, registerReadOperation } from '../Endpoints'

/** Describes how to sign in to the servers and the portal. */
export default function registerInfo(server: FastifyInstance) {
  for (const basePath of ['/server/rest', '/demo/server/rest', '/portal/sharing/rest', '/portal/sharing']) {
    registerReadOperation(server, `${basePath}/info`, (request) => ({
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
