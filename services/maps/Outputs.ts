import type { FastifyInstance } from 'fastify'
import FileShelf from '../FileShelf'

interface Output {
  type: string
  data: Buffer
  /** What a browser calls the file when it's saved. */
  name?: string
}

const endings: Record<string, string> = {
  'application/geo+json': 'geojson',
  'application/pdf': 'pdf',
  'application/zip': 'zip',
  'image/gif': 'gif',
  'image/jpeg': 'jpg',
  'image/png': 'png',
  'image/svg+xml': 'svg',
  'image/tiff': 'tif',
  'text/csv': 'csv',
}

/** Files that an answer only names; the latest ones can be fetched by their address. */
export default class Outputs {
  #files: FileShelf<Output>

  constructor(
    private path: string,
    limits: { size: number; age: number },
  ) {
    this.#files = new FileShelf(limits)
  }

  register(server: FastifyInstance) {
    server.get<{ Params: { name: string } }>(`${this.path}/:name`, (request, reply) => {
      const file = this.#files.find(request.params.name)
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
    return `${this.path}/${this.#files.add(file, `.${endings[file.type] ?? 'bin'}`)}`
  }

  /** The file of an address that `add` has answered. */
  find(address: string): Output | undefined {
    return this.#files.find(address.slice(address.lastIndexOf('/') + 1))
  }
}
