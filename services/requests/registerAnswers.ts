import type { FastifyInstance } from 'fastify'
import type Traffic from './Traffic'
import writeAnswer, { checkAnswer } from './writeAnswer'

/** Responses up to this many bytes don't count as traffic. */
const few = 1_000_000

/** Limits the length of all responses, and how many large ones wait in memory to be read. */
export default function registerAnswers(server: FastifyInstance, traffic: Traffic) {
  server.addHook('preSerialization', async (_, reply, answer) => {
    const text = await writeAnswer(answer)
    reply.serializer(() => text)
    return answer
  })
  server.addHook('onSend', async (request, reply, answer) => {
    const { length = 0 } = Object(answer) as { length?: number }
    checkAnswer(length)
    if (length > few) traffic.send(request, reply, length)
  })
}
