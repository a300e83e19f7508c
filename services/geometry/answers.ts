import type Database from '../database/Database'
import writeAnswer from '../requests/writeAnswer'
import ask from '../thread/ask'
import type { Parameters } from './Operation'
import operations, { type OperationName } from './operations'

/** This thread has no connection to the database, so it passes each statement to the thread that called it. */
const database = {
  query: (...statement) => ask('query', ...statement),
  compute: (...statement) => ask('compute', ...statement),
  transaction: (statements) => ask('transaction', statements),
} as Pick<Database, 'query' | 'compute' | 'transaction'> as Database

const answers = {
  async compute(name: OperationName, parameters: Parameters): Promise<string> {
    return writeAnswer(await operations[name](database, parameters))
  },
}
export default answers
