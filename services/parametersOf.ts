import type { FastifyRequest } from 'fastify'

/** The parameters of a request, from its address and its form alike; the form's win. */
export default function parametersOf(request: FastifyRequest): Record<string, string> {
  const form = isRecord(request.body) ? Object.entries(request.body).slice(0, 1000).map(asText) : []
  return { ...(request.query as object), ...Object.fromEntries(form) }
}

/** A body of JSON may hold numbers, lists and records, where a form holds their texts. */
function asText([name, value]: [string, unknown]): [string, string] {
  return [name, typeof value === 'string' ? value : (JSON.stringify(value) ?? '')]
}

function isRecord(value: unknown): value is object {
  return typeof value === 'object' && value !== null && !Buffer.isBuffer(value)
}
