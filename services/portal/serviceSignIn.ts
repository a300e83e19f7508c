import type { FastifyInstance } from 'fastify'
import { originOf, parametersOf } from '../Endpoints'
import readURL from '../readURL'
import { signInUrlFor } from './itemParts'
import type Portal from './Portal'
import { sessionUser } from './session'

/** Opens the page of a secured service after signing in the user. */
export default function registerServiceSignIn(server: FastifyInstance, portal: Portal) {
  server.get('/portal/home/service.html', (request, reply) => {
    const origin = originOf(request)
    const { url: requestedUrl = '', error } = parametersOf(request)
    const url = readURL(requestedUrl, origin) ?? new URL('/portal/', origin)
    // Tokens are only for services, and users who have canceled signing in aren't asked again.
    if (error || url.origin !== origin || !/^\/(demo\/)?server\/rest\//i.test(url.pathname))
      return reply.redirect('/portal/')
    const user = sessionUser(portal, request)
    if (!user) return reply.redirect(signInUrlFor(request))
    const expires = Date.now() + 10 * 60_000
    url.searchParams.set('token', portal.tokens.issue({ use: 'access', username: user.username, expires }))
    return reply.header('cache-control', 'no-store').redirect(url.pathname + url.search)
  })
}
