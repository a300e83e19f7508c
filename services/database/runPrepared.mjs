import { parse, protocol } from '@electric-sql/pglite'

const { serialize } = protocol
const maxStatements = 300
/** The names of the statements that the database has parsed, and the types of their parameters. */
let prepared = new Map()
let lastNumber = 0

/**
 * Runs a statement without parsing it again, because that takes longer than most responses. The database's own `query`
 * would parse it every time.
 */
export default async function runPrepared(database, text, parameters = []) {
  const { name, types } = prepared.get(text) ?? (await prepare(database, text))
  const values = parameters.map((value, index) => {
    if (value === null || value === undefined) return null
    const serializer = database.serializers[types[index]]
    return serializer ? serializer(value) : String(value)
  })
  const { messages } = await database.execProtocol(
    Buffer.concat([
      serialize.bind({ statement: name, values }),
      serialize.describe({ type: 'P' }),
      serialize.execute({}),
      serialize.sync(),
    ]),
  )
  return parse.parseResults(messages, database.parsers)[0]
}

async function prepare(database, text) {
  if (prepared.size >= maxStatements) {
    prepared = new Map()
    // `exec` would wait for the end of the transaction that this may be part of.
    await database.execProtocol(serialize.query('DEALLOCATE ALL'))
  }
  const name = `statement${++lastNumber}`
  const { messages } = await database.execProtocol(
    Buffer.concat([
      serialize.parse({ name, text }),
      serialize.describe({ type: 'S', name }),
      serialize.sync(),
    ]),
  )
  const statement = { name, types: parse.parseDescribeStatementResults(messages) }
  prepared.set(text, statement)
  return statement
}
