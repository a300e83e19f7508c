import { randomUUID } from 'node:crypto'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type Portal from './Portal'
import type { Grant } from './Tokens'
import type { User } from './Users'

const day = 24 * 60 * 60_000

/** The name contains the port, because browsers share cookies between all ports of a host. */
function cookieNameFor({ host }: FastifyRequest): string {
  const [port = ''] = /:\d+$/.exec(host) ?? []
  return `portal_user${port.replace(':', '_')}`
}

/** Identifies this browser for the portal's own pages. The portal's services only accept tokens. */
export function sessionOf(portal: Portal, request: FastifyRequest): Grant | null {
  const found = new RegExp(`(?:^|;\\s*)${cookieNameFor(request)}=([^;]+)`).exec(request.headers.cookie ?? '')
  return portal.tokens.read(found?.[1], 'session')
}

export function sessionUser(portal: Portal, request: FastifyRequest): User | undefined {
  return portal.users.find(sessionOf(portal, request)?.username ?? null)
}

/** Signing in again as the same user with the same browser continues the sign-in. */
export function startSession(portal: Portal, reply: FastifyReply, { username }: User): Grant {
  const previous = sessionOf(portal, reply.request)
  const signIn = previous?.username === username ? previous.signIn : randomUUID()
  const session: Grant = { use: 'session', username, signIn, expires: Date.now() + day }
  setCookie(reply, portal.tokens.issue(session), day / 1000)
  return session
}

export function endSession(reply: FastifyReply): FastifyReply {
  return setCookie(reply, '', 0)
}

function setCookie(reply: FastifyReply, value: string, seconds: number): FastifyReply {
  const secure = reply.request.protocol === 'https' ? '; Secure' : ''
  return reply.header(
    'set-cookie',
    `${cookieNameFor(reply.request)}=${value}; Path=/portal; Max-Age=${seconds}; HttpOnly; SameSite=Lax${secure}`,
  )
}
