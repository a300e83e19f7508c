import type { FastifyRequest } from 'fastify'

/** The parameters of a request, from its URL and its form. Those in the form take precedence. */
export default function parametersOf({ query, body }: FastifyRequest): Record<string, string> {
  return { ...(query as object), ...(body as object) }
}
