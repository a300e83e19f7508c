import { createHmac, timingSafeEqual } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import { parametersOf } from '../Endpoints'
import readURL from '../readURL'
import ServiceFault from '../ServiceFault'
import type SignOuts from './SignOuts'
import type Users from './Users'

export interface Grant {
  /** What the token is good for: asking services, asking for a new token, or one sign-in step. */
  use: 'access' | 'refresh' | 'code' | 'session'
  username: string
  /** What it comes from: one person at one device. */
  signIn?: string
  /** Milliseconds since 1970 UTC. */
  expires: number
  /** The only page that may use the token. */
  referer?: string
  /** The application that asked, and what it must show again to trade its code. */
  client?: string
  redirect?: string
  challenge?: string
}

/** Signed tokens: they hold what they grant, so nothing has to be stored and a restart ends none. */
export default class Tokens {
  constructor(
    private secret: string,
    private users: Users,
    /** Only who reads more than access tokens needs them. */
    private signOuts?: SignOuts,
  ) {}

  issue(grant: Grant): string {
    const content = Buffer.from(JSON.stringify(grant)).toString('base64url')
    return `${content}.${this.sign(content, grant).toString('base64url')}`
  }

  /** What a token grants, if it is whole, of this use and not yet expired. */
  read(token: string | undefined, use: Grant['use']): Grant | null {
    const [content = '', signature = ''] = token?.split('.') ?? []
    const grant = parse(content)
    if (!grant || grant.use !== use || !(grant.expires > Date.now()) || !this.users.find(grant.username))
      return null
    // With a sign-in ends what others can be had for; requests that are on their way with a token still arrive.
    if (use !== 'access' && (!grant.signIn || this.signOuts?.has(grant.signIn))) return null
    const expected = this.sign(content, grant)
    const given = Buffer.from(signature, 'base64url')
    return given.length === expected.length && timingSafeEqual(given, expected) ? grant : null
  }

  userOf(request: FastifyRequest): string | null {
    return this.#grantOf(request)?.username ?? null
  }

  /** Tells people apart who are signed in, even with the same account; nothing of others. */
  signInOf(request: FastifyRequest): string | undefined {
    try {
      const grant = this.#grantOf(request)
      return grant && `${grant.username} ${grant.signIn ?? grant.expires}`
    } catch {
      // Whoever answers the request says what is wrong with the token.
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

  /** The password is part of the key: changing it ends the user's tokens. */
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

/** Browsers may shorten a page's address to its host, so only that is compared. */
function comesFrom(request: FastifyRequest, referer: string | undefined): boolean {
  if (!referer) return true
  const page = request.headers.referer ?? request.headers.origin
  return !!page && hostOf(page) === hostOf(referer)
}

function hostOf(address: string): string {
  const url = address.includes('://') ? address : `http://${address}`
  return readURL(url)?.host ?? ''
}
