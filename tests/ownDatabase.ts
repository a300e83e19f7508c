import { randomBytes } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import pg from 'pg'

/** Makes a database of its own on the server that an address names. */
export default async function ownDatabase(server: string) {
  const name = `services_test_${randomBytes(4).toString('hex')}`
  await run(`CREATE DATABASE ${name} TEMPLATE template0 ENCODING 'UTF8' LC_COLLATE 'C' LC_CTYPE 'C.UTF-8'`)
  const address = new URL(server)
  address.pathname = name
  return {
    address: address.href,
    /** As if the server ended. */
    async takeAway() {
      await run(`ALTER DATABASE ${name} ALLOW_CONNECTIONS false`)
      await run(`SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = '${name}'`)
    },
    giveBack: () => run(`ALTER DATABASE ${name} ALLOW_CONNECTIONS true`),
    remove,
  }

  /** A statement that is still at work ends in its own time. */
  async function remove(tries = 10): Promise<void> {
    try {
      await run(`DROP DATABASE ${name} WITH (FORCE)`)
    } catch (error) {
      if (!tries) throw error
      await wait(3000)
      await remove(tries - 1)
    }
  }

  async function run(statement: string) {
    const client = new pg.Client({ connectionString: server })
    await client.connect()
    await client.query(statement).finally(() => client.end())
  }
}
