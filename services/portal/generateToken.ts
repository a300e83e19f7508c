import { operation, parametersOf } from '../Endpoints'
import textsFor from '../pages/textsFor'
import readURL from '../readURL'
import ServiceFault from '../ServiceFault'
import { isTrusted } from '../server'
import visitorOf from '../visitorOf'
import type { Operation } from './Portal'

/** The longest life of a token, in minutes. */
export const longest = 20160

/** Issues tokens for a name and password, or for another server in exchange for a valid token. */
const generateToken: Operation = (server, portal) => {
  operation(server, '/generateToken', async (request) => {
    const { username, password, referer, expiration, token, serverUrl } = parametersOf(request)
    const inAddress = request.query as Record<string, string | undefined>
    if (inAddress.username || inAddress.password)
      throw new ServiceFault(400, 'Unable to generate token.', [
        'The user name and password must be posted as a form.',
      ])
    // Any server can claim to belong to this portal, but only those that do get tokens for its users.
    const asked = readURL(serverUrl ?? '')
    if (serverUrl && !(asked && isTrusted(asked.origin, request, portal.context.settings))) {
      throw new ServiceFault(400, 'Unable to generate token.', ['The server does not belong to this portal.'])
    }
    // A web server that signs users in by itself would return a token here.
    if (!username && !password && !token) return {}
    const grant = token ? portal.tokens.read(token, 'access') : null
    if (token && (!grant || !portal.tokens.userOf(request))) throw new ServiceFault(498, 'Invalid token.')
    const user = grant
      ? portal.users.find(grant.username)!
      : await portal.users.check(username, password, visitorOf(request))
    if (typeof user === 'string') {
      throw new ServiceFault(400, 'Unable to generate token.', [textsFor(request)[user]])
    }
    const wanted = Date.now() + minutes(expiration, 60) * 60_000
    const expires = grant ? Math.min(grant.expires, wanted) : wanted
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

export function minutes(text: string | undefined, otherwise: number): number {
  const value = Number(text || otherwise)
  return Math.min(longest, value > 0 ? value : otherwise)
}
