import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import createTestDatabase from '../../tests/createTestDatabase'
import { runFor } from '../turns/requesters'
import { objectId, text } from './fields'
import { openServer } from './openDatabase'
import ServerDatabase from './ServerDatabase'
import { countChangesOf } from './stamps'
import type Table from './Table'

const server = process.env.DATABASE_URL

describe.skipIf(!server)('a database server', () => {
  let testDatabase: Awaited<ReturnType<typeof createTestDatabase>>
  let database: ServerDatabase

  beforeAll(async () => {
    testDatabase = await createTestDatabase(server!)
    // Two processes that start on an empty database at the same time.
    const opened = await Promise.all(
      [1, 2].map(async () => {
        const instance = await openServer(testDatabase.url, [])
        await instance.releaseStartupLock?.()
        return instance
      }),
    )
    await opened[1].close()
    database = opened[0] as ServerDatabase
    await database.transaction([
      { text: 'CREATE TABLE probe (id int PRIMARY KEY, value int)' },
      countChangesOf('probe'),
      { text: "COPY probe FROM '/dev/blob'", data: '1\t10\n2\t20\n' },
    ])
  })
  afterAll(async () => {
    await database?.close()
    await testDatabase?.remove()
  })

  const readValue = async (id: number) => {
    const [row] = await database.query<{ value: number }>('SELECT value FROM probe WHERE id = $1', [id])
    return row.value
  }
  const increment = (id: number, fromClause = '') => ({
    text: `UPDATE probe SET value = value + 1 ${fromClause} WHERE id = $1`,
    parameters: [id],
  })

  test('a short outage only delays reads and transactions, and possibly lost changes are reported', async () => {
    const slow = 'FROM pg_sleep(0.5)'
    const reading = database.query(`SELECT 7 AS seven ${slow}`)
    const transaction = database.transaction([increment(1, slow)])
    const singleUpdate = database.query(increment(2, slow).text, [2])
    const rejection = expect(singleUpdate).rejects.toThrow('may not have been saved')
    await wait(200)
    await testDatabase.simulateOutage()
    const lateRead = readValue(1)
    await wait(1000)
    await testDatabase.endOutage()
    expect(await reading).toEqual([{ seven: 7 }])
    await rejection
    await transaction
    expect(await lateRead).toBeGreaterThanOrEqual(10)
    expect([await readValue(1), await readValue(2)]).toEqual([11, 20])
  })

  test('a long outage is reported, and requests work again when it ends', async () => {
    await testDatabase.simulateOutage()
    await expect(readValue(2)).rejects.toThrow('can’t be reached right now')
    await testDatabase.endOutage()
    expect(await readValue(2)).toBe(20)
  })

  test('requests wait for a free connection, and long or abandoned statements are stopped', async () => {
    const singleConnection = new ServerDatabase(testDatabase.url, 1)
    singleConnection.timeLimit = 1000
    const endless = 'SELECT count(*) FROM generate_series(1, 100000000000)'
    const slow = expect(singleConnection.query(endless)).rejects.toThrow('took too long')
    const next = Promise.all(
      [1, 2, 3].map((value) => singleConnection.query('SELECT $1::int AS value', [value])),
    )
    await slow
    expect(await next).toEqual([[{ value: 1 }], [{ value: 2 }], [{ value: 3 }]])

    singleConnection.timeLimit = 30_000
    const requester = { isGone: false }
    const abandoned = expect(runFor(requester, () => singleConnection.query(endless))).rejects.toThrow(
      'No one is waiting',
    )
    const after = singleConnection.query('SELECT 4 AS value')
    await wait(100)
    requester.isGone = true
    await abandoned
    expect(await after).toEqual([{ value: 4 }])
    await singleConnection.close()
  })

  test('conflicting transactions both succeed, and a failed one changes nothing', async () => {
    const before = [await readValue(1), await readValue(2)]
    const pause = { text: 'SELECT pg_sleep(0.3)' }
    await Promise.all([
      database.transaction([increment(1), pause, increment(2)]),
      database.transaction([increment(2), pause, increment(1)]),
    ])
    const failing = [increment(1), { text: 'SELECT 1 / 0' }]
    await expect(database.transaction(failing)).rejects.toMatchObject({ code: '22012', statementIndex: 1 })
    expect([await readValue(1), await readValue(2)]).toEqual(before.map((value) => value + 2))
  })

  test('statements still work after a table gets another column', async () => {
    const read = () => database.query('SELECT * FROM probe WHERE id = $1::int', [2])
    for (let times = 0; times < 40; times++) await read()
    await database.query('ALTER TABLE probe ADD COLUMN more int')
    expect(await Promise.all([1, 2, 3].map(read))).toMatchObject([1, 2, 3].map(() => [{ more: null }]))
  })

  test('a change by one process changes the stamp for others, too', async () => {
    const other = new ServerDatabase(testDatabase.url)
    const stamp = await other.stampOf(['probe'])
    await database.query('SELECT * FROM probe')
    expect(await other.stampOf(['probe'])).toBe(stamp)
    await database.transaction([increment(1)])
    expect(await other.stampOf(['probe'])).not.toBe(stamp)
    await other.close()
  })

  test('requests succeed even if the server has only a few connections left', async () => {
    const url = new URL(testDatabase.url)
    const name = `${url.pathname.slice(1)}_reader`
    url.username = url.password = name
    await database.query(`CREATE ROLE ${name} LOGIN PASSWORD '${name}' CONNECTION LIMIT 2`)
    const reader = new ServerDatabase(url.href)
    const consoleError = vi.spyOn(console, 'error')
    const queries = Array.from({ length: 100 }, () => reader.query('SELECT 7 AS seven FROM pg_sleep(0.02)'))
    expect(new Set((await Promise.all(queries)).map(([row]) => row.seven))).toEqual(new Set([7]))
    // The server isn't reported as unreachable.
    expect(consoleError).not.toHaveBeenCalled()
    consoleError.mockRestore()
    await reader.close()
    await database.query(`DROP ROLE ${name}`)
  })

  test('a machine with an older version leaves the tables of the newer one alone', async () => {
    const tables = (name: string): Table[] => [
      {
        name: 'lamps',
        fields: [objectId, text(name, name)],
        records: () => [{ attributes: { [name]: 'x' } }],
      },
    ]
    const start = async (name: string) => {
      const messages: string[] = []
      const instance = await openServer(testDatabase.url, tables(name), (text) => messages.push(text))
      await instance.releaseStartupLock?.()
      await instance.close()
      return messages.join()
    }
    await start('OLD')
    expect(await start('NEW')).not.toContain('newer')
    expect(await start('OLD')).toContain('created by a newer version')
    expect(await database.query('SELECT "NEW" AS name FROM lamps')).toEqual([{ name: 'x' }])
    await database.query('DELETE FROM made_from')
    await start('OLD')
    expect(await database.query('SELECT "OLD" AS name FROM lamps')).toEqual([{ name: 'x' }])
  })
})
