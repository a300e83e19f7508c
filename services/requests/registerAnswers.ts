import type { FastifyInstance } from 'fastify'
import type Traffic from './Traffic'
import writeAnswer, { checkAnswer } from './writeAnswer'

/** Bytes that it takes nothing to hold. */
const few = 1_000_000

/** No answer is longer than the largest one, whoever makes it, and large ones aren't held for ever. */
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
