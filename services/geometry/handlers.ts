import type Database from '../database/Database'
import writeJson from '../requests/writeJson'
import callMainThread from '../thread/callMainThread'
import type { Parameters } from './Operation'
import operations, { type OperationName } from './operations'

/** This thread has no connection to the database, so it passes each statement to the thread that called it. */
const database = {
  query: (...statement) => callMainThread('query', ...statement),
  compute: (...statement) => callMainThread('compute', ...statement),
  transaction: (statements) => callMainThread('transaction', statements),
} as Pick<Database, 'query' | 'compute' | 'transaction'> as Database

const handlers = {
  async compute(name: OperationName, parameters: Parameters): Promise<string> {
    return writeJson(await operations[name](database, parameters))
  },
}
export default handlers
