import { createHmac, timingSafeEqual } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import { parametersOf } from '../Endpoints'
import readURL from '../readURL'
import ServiceFault from '../ServiceFault'
import type SignOuts from './SignOuts'
import type Users from './Users'

export interface Grant {
  /** What the token is for: using services, getting new tokens, completing a sign-in, or staying signed in. */
  use: 'access' | 'refresh' | 'code' | 'session'
  username: string
  /** The sign-in that the token comes from: one person on one device. */
  signIn?: string
  /** Milliseconds since 1970 UTC. */
  expires: number
  /** The only site that may use the token. */
  referer?: string
  /** The application that requested the code, and what it has to match to exchange it for a token. */
  client?: string
  redirect?: string
  challenge?: string
}

/** Signed tokens. They contain what they grant, so nothing has to be stored, and they stay valid after a restart. */
export default class Tokens {
  constructor(
    private secret: string,
    private users: Users,
    /** Only needed to read tokens other than access tokens. */
    private signOuts?: SignOuts,
  ) {}

  issue(grant: Grant): string {
    const content = Buffer.from(JSON.stringify(grant)).toString('base64url')
    return `${content}.${this.sign(content, grant).toString('base64url')}`
  }

  /** What a token grants, or null if it's invalid, expired, or meant for another use. */
  read(token: string | undefined, use: Grant['use']): Grant | null {
    const [content = '', signature = ''] = token?.split('.') ?? []
    const grant = parse(content)
    if (!grant || grant.use !== use || !(grant.expires > Date.now()) || !this.users.find(grant.username))
      return null
    // After a user signs out, only access tokens stay valid, so that requests in progress succeed.
    if (use !== 'access' && (!grant.signIn || this.signOuts?.has(grant.signIn))) return null
    const expected = this.sign(content, grant)
    const actual = Buffer.from(signature, 'base64url')
    return actual.length === expected.length && timingSafeEqual(actual, expected) ? grant : null
  }

  userOf(request: FastifyRequest): string | null {
    return this.#grantOf(request)?.username ?? null
  }

  /** Tells signed-in users apart, even if they share an account. Undefined if the user isn't signed in. */
  signInOf(request: FastifyRequest): string | undefined {
    try {
      const grant = this.#grantOf(request)
      return grant && `${grant.username} ${grant.signIn ?? grant.expires}`
    } catch {
      // The operation itself reports what is wrong with the token.
    }
  }

  #grantOf(request: FastifyRequest): Grant | undefined {
    const token =
      parametersOf(request).token || /^Bearer (.+)$/i.exec(request.headers.authorization ?? '')?.[1]
    if (!token) return
    const grant = this.read(token, 'access')
    if (!grant || !comesFrom(request, grant.referer)) throw new ServiceFault(498, 'Invalid token.')
    return grant
  }

  /** The password is part of the key, so changing it invalidates the user's tokens. */
  private sign(content: string, { username }: Grant): Buffer {
    const { password } = this.users.find(username) ?? {}
    return createHmac('sha256', `${this.secret} ${password}`).update(content).digest()
  }
}

function parse(content: string): Grant | null {
  try {
    const grant = JSON.parse(Buffer.from(content, 'base64url').toString())
    return typeof grant?.username === 'string' ? grant : null
  } catch {
    return null
  }
}

/** Browsers may shorten the referring URL to its origin, so only hosts are compared. */
function comesFrom(request: FastifyRequest, referer: string | undefined): boolean {
  if (!referer) return true
  const { headers, host } = request
  // Some browsers and proxies leave out the referring URL.
  const ownPage = headers['sec-fetch-site'] === 'same-origin' ? host : undefined
  const page = headers.referer ?? headers.origin ?? ownPage
  return !!page && hostOf(page) === hostOf(referer)
}

function hostOf(referer: string): string {
  const url = referer.includes('://') ? referer : `http://${referer}`
  return readURL(url)?.host ?? ''
}
