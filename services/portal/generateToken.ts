import { parametersOf, registerReadOperation } from '../Endpoints'
import textsFor from '../pages/textsFor'
import readURL from '../readURL'
import ServiceFault from '../ServiceFault'
import { isTrusted } from '../server'
import visitorOf from '../visitorOf'
import type { Operation } from './Portal'

/** The longest life of a token, in minutes. */
export const maxTokenMinutes = 20160

/** Issues tokens for a name and password, or for another server in exchange for a valid token. */
const generateToken: Operation = (server, portal) => {
  registerReadOperation(server, '/generateToken', async (request) => {
    const { username, password, referer, expiration, token, serverUrl } = parametersOf(request)
    const urlParameters = request.query as Record<string, string | undefined>
    if (urlParameters.username || urlParameters.password)
      throw new ServiceFault(400, 'Unable to generate token.', [
        'The user name and password must be posted as a form.',
      ])
    // Any server can claim to belong to this portal, but only those that do get tokens for its users.
    const requestedServer = readURL(serverUrl ?? '')
    if (
      serverUrl &&
      !(requestedServer && isTrusted(requestedServer.origin, request, portal.context.settings))
    ) {
      throw new ServiceFault(400, 'Unable to generate token.', ['The server does not belong to this portal.'])
    }
    // A web server that signs users in by itself would return a token here.
    if (!username && !password && !token) return {}
    const grant = token ? portal.tokens.read(token, 'access') : null
    if (token && (!grant || !portal.tokens.userOf(request))) throw new ServiceFault(498, 'Invalid token.')
    const user = grant
      ? portal.users.find(grant.username)!
      : await portal.users.authenticate(username, password, visitorOf(request))
    if (typeof user === 'string') {
      throw new ServiceFault(400, 'Unable to generate token.', [textsFor(request)[user]])
    }
    const requestedExpiry = Date.now() + parseLifetime(expiration, 60) * 60_000
    const expires = grant ? Math.min(grant.expires, requestedExpiry) : requestedExpiry
    return {
      token: portal.tokens.issue({
        use: 'access',
        username: user.username,
        expires,
        referer: referer || grant?.referer,
      }),
      expires,
      ssl: false,
    }
  })
}

export default generateToken

export function parseLifetime(text: string | undefined, defaultMinutes: number): number {
  const value = Number(text || defaultMinutes)
  return Math.min(maxTokenMinutes, value > 0 ? value : defaultMinutes)
}
