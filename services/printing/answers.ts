import type Database from '../database/Database'
import { sharingRoom } from '../formats/openPicture'
import ask from '../thread/ask'
import AnswerReader, { type Parameters } from './AnswerReader'
import type { Answer } from './askServer'
import { readDefinition } from './definition'
import drawPrint from './drawPrint'
import type { Layout } from './layouts'
import type { Format } from './pages'

export interface Order {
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
  query: (text, parameters) => ask('query', text, parameters),
  compute: (text, parameters, effort) => ask('compute', text, parameters, effort),
  transaction: (statements) => ask('transaction', statements),
  stampOf: (tables) => ask('stampOf', tables),
  workshop: (work) => work(database),
  close: async () => {},
}

class Reader extends AnswerReader {
  async read(address: string, parameters?: Parameters): Promise<Answer> {
    const { type, data } = await ask<Answer>('read', address, parameters)
    return { type, data: Buffer.from(data.buffer, data.byteOffset, data.length) }
  }
}

const answers = {
  async draw({ map, layout, format, origin }: Order) {
    const definition = readDefinition(map)
    const reader = new Reader(origin)
    const help = {
      database,
      reader,
      service: (name: string, isHosted: boolean) => ask<never>('service', name, isHosted),
      say: (text: string) => void ask('say', text),
      warn: (text: string) => void ask('warn', text),
    }
    const file = await sharingRoom(() => drawPrint(definition, layout, format, help))
    return { ...file, title: definition.layoutOptions?.titleText?.trim() || 'Map' }
  },
}
export type Answers = typeof answers
export default answers
