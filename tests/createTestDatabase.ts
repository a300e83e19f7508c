import { randomBytes } from 'node:crypto'
import pg from 'pg'

/** Creates a separate database on the server with the given URL. */
export default async function createTestDatabase(server: string) {
  const name = `services_test_${randomBytes(4).toString('hex')}`
  await run(`CREATE DATABASE ${name} TEMPLATE template0 ENCODING 'UTF8' LC_COLLATE 'C' LC_CTYPE 'C.UTF-8'`)
  const url = new URL(server)
  url.pathname = name
  return {
    url: url.href,
    /** Simulates a server that stops. */
    async simulateOutage() {
      await run(`ALTER DATABASE ${name} ALLOW_CONNECTIONS false`)
      await run(`SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = '${name}'`)
    },
    endOutage: () => run(`ALTER DATABASE ${name} ALLOW_CONNECTIONS true`),
    remove,
  }

  /** The server waits for statements that can't be interrupted. If that takes too long, the database stays. */
  function remove(): Promise<void> {
    return run(`DROP DATABASE ${name} WITH (FORCE)`, 10_000).catch(({ message }) =>
      console.warn(`${name} is still there: ${message}`),
    )
  }

  async function run(statement: string, timeout?: number) {
    const client = new pg.Client({ connectionString: server, statement_timeout: timeout })
    await client.connect()
    await client.query(statement).finally(() => client.end())
  }
}
