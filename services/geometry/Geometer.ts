import type Database from '../database/Database'
import { DatabaseError } from '../database/Database'
import ServiceFault from '../ServiceFault'
import Thread from '../thread/Thread'
import type { Parameters } from './Operation'
import operations, { type OperationName } from './operations'

/** Requests whose parameters have up to this many characters are computed in a moment. */
const few = 8000

/** Runs geometry operations: small requests directly, and large ones in a separate thread. */
export default class Geometer extends Thread {
  constructor(private database: Database) {
    super('geometry service', new URL('./answers.ts', import.meta.url), {
      memory: 1500,
      limit: 30_000,
      patience: 60_000,
    })
  }

  /** Returns a record, or its JSON text. */
  compute(name: OperationName, parameters: Parameters): Promise<object | string> {
    const { database } = this
    /** The database rejects geometries that it can't compute with. They are the caller's mistake. */
    const refuse = (error: Error) => {
      if (!(error instanceof DatabaseError)) throw error
      const message = `The operation "${name}" can't be performed on these geometries.`
      throw new ServiceFault(400, message, [error.message])
    }
    const size = Object.values(parameters).reduce((sum, text = '') => sum + text.length, 0)
    if (size <= few) return operations[name](database, parameters).catch(refuse)
    const help = {
      query: (...given: Asked<'query'>) => database.query(...given).catch(refuse),
      compute: (...given: Asked<'compute'>) => database.compute(...given).catch(refuse),
      transaction: (...given: Asked<'transaction'>) => database.transaction(...given).catch(refuse),
    }
    return this.call<string>(['compute'], [name, parameters], { help })
  }
}

type Asked<Name extends 'query' | 'compute' | 'transaction'> = globalThis.Parameters<Database[Name]>
