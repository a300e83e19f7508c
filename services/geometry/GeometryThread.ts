import type Database from '../database/Database'
import { DatabaseError } from '../database/Database'
import ServiceFault from '../ServiceFault'
import Thread from '../thread/Thread'
import type { Parameters } from './Operation'
import operations, { type OperationName } from './operations'

/** Requests whose parameters have up to this many characters are computed in a moment. */
const maxDirectSize = 8000

/** Runs geometry operations: small requests directly, and large ones in a separate thread. */
export default class GeometryThread extends Thread {
  constructor(private database: Database) {
    super('geometry service', new URL('./handlers.ts', import.meta.url), {
      maxMemory: 1500,
      taskTimeout: 30_000,
      idleTimeout: 60_000,
    })
  }

  /** Returns a record, or its JSON text. */
  compute(name: OperationName, parameters: Parameters): Promise<object | string> {
    const { database } = this
    /** The database rejects geometries that it can't compute with. They are the caller's mistake. */
    const throwAsFault = (error: Error) => {
      if (!(error instanceof DatabaseError)) throw error
      const message = `The operation "${name}" can't be performed on these geometries.`
      throw new ServiceFault(400, message, [error.message])
    }
    const size = Object.values(parameters).reduce((sum, text = '') => sum + text.length, 0)
    if (size <= maxDirectSize) return operations[name](database, parameters).catch(throwAsFault)
    const callbacks = {
      query: (...args: QueryArgs<'query'>) => database.query(...args).catch(throwAsFault),
      compute: (...args: QueryArgs<'compute'>) => database.compute(...args).catch(throwAsFault),
      transaction: (...args: QueryArgs<'transaction'>) => database.transaction(...args).catch(throwAsFault),
    }
    return this.call<string>(['compute'], [name, parameters], { callbacks })
  }
}

type QueryArgs<Name extends 'query' | 'compute' | 'transaction'> = globalThis.Parameters<Database[Name]>
