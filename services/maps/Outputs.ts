import type { FastifyInstance } from 'fastify'
import { newId } from '../portal/Items'
import type Store from '../stores/Store'

interface Output {
  type: string
  data: Buffer
  /** The file name that browsers suggest when the user saves it. */
  name?: string
  /** The visitor whose request created the file. */
  visitor?: string
}

const extensions: Record<string, string> = {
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

/** Files that a response only refers to. The latest ones can be downloaded from their URLs. */
export default class Outputs {
  constructor(
    private path: string,
    private files: Store<Output>,
  ) {}

  register(server: FastifyInstance) {
    server.get<{ Params: { name: string } }>(`${this.path}/:name`, async (request, reply) => {
      const file = await this.files.get(request.params.name)
      if (!file) return reply.code(404).type('text/plain').send('This file is no longer available.')
      if (file.name) {
        const name = encodeURIComponent(file.name).replace(/['()*]/g, escape)
        reply.header('content-disposition', `inline; filename*=UTF-8''${name}`)
      }
      return reply.type(file.type).send(file.data)
    })
  }

  /** Stores a file and returns its path. */
  async add(file: Output): Promise<string> {
    const name = `${newId()}.${extensions[file.type] ?? 'bin'}`
    await this.files.put({ [name]: file })
    return `${this.path}/${name}`
  }

  /** The file at a URL that `add` has returned. */
  find(url: string): Promise<Output | undefined> {
    return this.files.get(url.slice(url.lastIndexOf('/') + 1))
  }
}
