import type { FastifyRequest } from 'fastify'

/** The parameters of a request, from its address and its form alike; the form's win. */
export default function parametersOf({ query, body }: FastifyRequest): Record<string, string> {
  return { ...(query as object), ...(body as object) }
}
