import type Database from '../database/Database'
import { withSharedPixelLimit } from '../formats/openImage'
import callMainThread from '../thread/callMainThread'
import { readDefinition } from './definition'
import drawPrint from './drawPrint'
import type { Layout } from './layouts'
import type { Format } from './pages'
import ResponseReader, { type Parameters } from './ResponseReader'
import type { DataResponse } from './requestServer'

export interface PrintRequest {
  /** The map's JSON text from the request. */
  map: string
  layout: Layout | undefined
  format: Format
  /** The origin of these services. */
  origin: string
}

/** The services' database, used through another thread. All prints share it to cache coordinate systems. */
const database: Database = {
  timeLimit: 0,
  computingLimit: 0,
  query: (text, parameters) => callMainThread('query', text, parameters),
  compute: (text, parameters, effort) => callMainThread('compute', text, parameters, effort),
  transaction: (statements) => callMainThread('transaction', statements),
  stampOf: (tables) => callMainThread('stampOf', tables),
  scratchDatabase: (work) => work(database),
  close: async () => {},
}

class MainThreadReader extends ResponseReader {
  async read(url: string, parameters?: Parameters): Promise<DataResponse> {
    const { type, data } = await callMainThread<DataResponse>('read', url, parameters)
    return { type, data: Buffer.from(data.buffer, data.byteOffset, data.length) }
  }
}

const handlers = {
  async draw({ map, layout, format, origin }: PrintRequest) {
    const definition = readDefinition(map)
    const reader = new MainThreadReader(origin)
    const services = {
      database,
      reader,
      findService: (name: string, isHosted: boolean) => callMainThread<never>('findService', name, isHosted),
      info: (text: string) => void callMainThread('info', text),
      warn: (text: string) => void callMainThread('warn', text),
    }
    const file = await withSharedPixelLimit(() => drawPrint(definition, layout, format, services))
    return { ...file, title: definition.layoutOptions?.titleText?.trim() || 'Map' }
  },
}
export type Handlers = typeof handlers
export default handlers
