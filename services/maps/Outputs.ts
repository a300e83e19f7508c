import { randomBytes } from 'node:crypto'
import type { FastifyInstance } from 'fastify'

interface Output {
  type: string
  data: Buffer
}

const most = 100

/** Pictures that an answer only names; the latest ones can be fetched by their address. */
export default class Outputs {
  #pictures = new Map<string, Output>()

  register(server: FastifyInstance) {
    server.get<{ Params: { name: string } }>('/server/output/:name', (request, reply) => {
      const picture = this.#pictures.get(request.params.name)
      if (!picture) return reply.code(404).type('text/plain').send('This picture is no longer there.')
      return reply.type(picture.type).send(picture.data)
    })
  }

  /** Keeps a picture and answers its path. */
  add(picture: Output): string {
    const name = `${randomBytes(16).toString('hex')}.${picture.type === 'image/jpeg' ? 'jpg' : 'png'}`
    this.#pictures.set(name, picture)
    if (this.#pictures.size > most) this.#pictures.delete(this.#pictures.keys().next().value!)
    return `/server/output/${name}`
  }
}
