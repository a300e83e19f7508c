import { randomBytes } from 'node:crypto'
import type { FastifyInstance } from 'fastify'

interface Output {
  type: string
  data: Buffer
  /** What a browser calls the file when it's saved. */
  name?: string
}

interface Limits {
  /** Bytes of all files together. */
  size: number
  /** Milliseconds. */
  age: number
}

const endings: Record<string, string> = {
  'application/pdf': 'pdf',
  'image/gif': 'gif',
  'image/jpeg': 'jpg',
  'image/png': 'png',
  'image/svg+xml': 'svg',
}

/** Files that an answer only names; the latest ones can be fetched by their address. */
export default class Outputs {
  #files = new Map<string, Output & { made: number }>()
  #size = 0

  constructor(
    private path: string,
    private limits: Limits,
  ) {}

  register(server: FastifyInstance) {
    server.get<{ Params: { name: string } }>(`${this.path}/:name`, (request, reply) => {
      const file = this.#files.get(request.params.name)
      if (!file) return reply.code(404).type('text/plain').send('This file is no longer there.')
      if (file.name) {
        const name = encodeURIComponent(file.name).replace(/['()*]/g, escape)
        reply.header('content-disposition', `inline; filename*=UTF-8''${name}`)
      }
      return reply.type(file.type).send(file.data)
    })
  }

  /** Keeps a file and answers its path. */
  add(file: Output): string {
    const name = `${randomBytes(16).toString('hex')}.${endings[file.type] ?? 'bin'}`
    this.#files.set(name, { ...file, made: Date.now() })
    this.#size += file.data.length
    for (const [oldest, { data, made }] of this.#files) {
      if (this.#size <= this.limits.size && Date.now() - made <= this.limits.age) break
      this.#size -= data.length
      this.#files.delete(oldest)
    }
    return `${this.path}/${name}`
  }
}
