import { randomBytes } from 'node:crypto'
import type { FastifyInstance } from 'fastify'

interface Output {
  type: string
  data: Buffer
}

/** Bytes of all pictures together. */
const most = 128 * 1024 * 1024

/** Pictures that an answer only names; the latest ones can be fetched by their address. */
export default class Outputs {
  #pictures = new Map<string, Output>()
  #size = 0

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
    this.#size += picture.data.length
    for (const [oldest, { data }] of this.#pictures) {
      if (this.#size <= most) break
      this.#size -= data.length
      this.#pictures.delete(oldest)
    }
    return `/server/output/${name}`
  }
}
