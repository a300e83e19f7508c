import type { FastifyInstance } from 'fastify'
import type Settings from './settings'

const year = 365 * 24 * 3600

const limits = ["base-uri 'self'", "object-src 'none'"]

/** What every answer has browsers mind. */
export default function registerSafeguards(server: FastifyInstance, settings: Settings) {
  // What services write holds what visitors have sent.
  const policy = `script-src 'none'; ${pagePolicy(settings)}`
  server.addHook('onSend', async ({ protocol }, reply) => {
    reply.header('x-content-type-options', 'nosniff')
    if (protocol === 'https') reply.header('strict-transport-security', `max-age=${year}`)
    const name = 'content-security-policy'
    const isPage = /^(text\/html|[^;]*[/+]xml)\b/i.test(String(reply.getHeader('content-type')))
    // Files bring theirs in a way of their own.
    if (isPage && !reply.hasHeader(name) && !reply.raw.hasHeader(name)) reply.header(name, policy)
  })
}

/** For the built application, which says itself what scripts are its own. */
export function pagePolicy({ framingOrigins }: Settings): string {
  const framing = framingOrigins && `frame-ancestors ${["'self'", ...framingOrigins].join(' ')}`
  return [...limits, ...(framing ? [framing] : [])].join('; ')
}

/** For a page with scripts of its own, which only pages of this address frame, and those that the settings name. */
export function strictPolicy({ framingOrigins = [] }: Settings): string {
  return ["script-src 'self'", ...limits, `frame-ancestors ${["'self'", ...framingOrigins].join(' ')}`].join(
    '; ',
  )
}
