import type { FastifyInstance } from 'fastify'
import type Settings from './settings'

const year = 365 * 24 * 3600

const basePolicy = ["base-uri 'self'", "object-src 'none'"]

/** Adds security headers to all responses. */
export default function registerSecurityHeaders(server: FastifyInstance, settings: Settings) {
  // Pages written by the services contain what visitors have sent, so they can't run scripts.
  const policy = `script-src 'none'; ${pagePolicy(settings)}`
  server.addHook('onSend', async ({ protocol }, reply) => {
    reply.header('x-content-type-options', 'nosniff')
    if (protocol === 'https') reply.header('strict-transport-security', `max-age=${year}`)
    // Otherwise, caches on the way may send old data, such as the status of a job.
    if (!reply.hasHeader('cache-control') && !reply.raw.hasHeader('cache-control'))
      reply.header('cache-control', 'no-cache')
    const name = 'content-security-policy'
    const isPage = /^(text\/html|[^;]*[/+]xml)\b/i.test(String(reply.getHeader('content-type')))
    // For files, the policy is already set on the raw response.
    if (isPage && !reply.hasHeader(name) && !reply.raw.hasHeader(name)) reply.header(name, policy)
  })
}

/** The policy for the built application, whose pages specify their allowed scripts themselves. */
export function pagePolicy({ framingOrigins }: Settings): string {
  const framing = framingOrigins && `frame-ancestors ${["'self'", ...framingOrigins].join(' ')}`
  return [...basePolicy, ...(framing ? [framing] : [])].join('; ')
}

/** The policy for pages with their own scripts. Only the same origin, and those in the settings, may frame them. */
export function strictPolicy({ framingOrigins = [] }: Settings): string {
  return [
    "script-src 'self'",
    ...basePolicy,
    `frame-ancestors ${["'self'", ...framingOrigins].join(' ')}`,
  ].join('; ')
}
