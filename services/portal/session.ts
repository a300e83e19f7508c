import type { FastifyReply, FastifyRequest } from 'fastify'
import type Portal from './Portal'
import type { User } from './Users'

const cookie = 'portal_user'
const day = 24 * 60 * 60_000

/** Who is signed in to the portal's own pages with this browser; its services go by tokens alone. */
export function sessionUser(portal: Portal, request: FastifyRequest): User | undefined {
  const found = new RegExp(`(?:^|;\\s*)${cookie}=([^;]+)`).exec(request.headers.cookie ?? '')
  return portal.users.find(portal.tokens.read(found?.[1], 'session')?.username ?? null)
}

export function keepSession(portal: Portal, reply: FastifyReply, { username }: User) {
  setCookie(reply, portal.tokens.issue({ use: 'session', username, expires: Date.now() + day }), day / 1000)
}

export function dropSession(reply: FastifyReply): FastifyReply {
  return setCookie(reply, '', 0)
}

function setCookie(reply: FastifyReply, value: string, seconds: number): FastifyReply {
  const secure = reply.request.protocol === 'https' ? '; Secure' : ''
  return reply.header(
    'set-cookie',
    `${cookie}=${value}; Path=/portal; Max-Age=${seconds}; HttpOnly; SameSite=Lax${secure}`,
  )
}
