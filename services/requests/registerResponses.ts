import type { FastifyInstance } from 'fastify'
import type Traffic from './Traffic'
import writeJson, { checkResponseSize } from './writeJson'

/** Responses up to this many bytes don't count as traffic. */
const minTrafficSize = 1_000_000

/** Limits the length of all responses, and how many large ones wait in memory to be read. */
export default function registerResponses(server: FastifyInstance, traffic: Traffic) {
  server.addHook('preSerialization', async (_, reply, payload) => {
    const text = await writeJson(payload)
    reply.serializer(() => text)
    return payload
  })
  server.addHook('onSend', async (request, reply, payload) => {
    const { length = 0 } = Object(payload) as { length?: number }
    checkResponseSize(length)
    if (length > minTrafficSize) traffic.admitResponse(request, reply, length)
  })
}
