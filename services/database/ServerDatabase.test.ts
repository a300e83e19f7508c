import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import ownDatabase from '../../tests/ownDatabase'
import { runFor } from '../turns/requesters'
import { objectId, text } from './fields'
import { openServer } from './openDatabase'
import ServerDatabase from './ServerDatabase'
import { countChangesOf } from './stamps'
import type Table from './Table'

const server = process.env.DATABASE_URL

describe.skipIf(!server)('a database server', () => {
  let own: Awaited<ReturnType<typeof ownDatabase>>
  let database: ServerDatabase

  beforeAll(async () => {
    own = await ownDatabase(server!)
    // Two processes that start on an empty database at the same time.
    const opened = await Promise.all(
      [1, 2].map(async () => {
        const one = await openServer(own.address, [])
        await one.started?.()
        return one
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
    await own?.remove()
  })

  const readValue = async (id: number) => {
    const [row] = await database.query<{ value: number }>('SELECT value FROM probe WHERE id = $1', [id])
    return row.value
  }
  const add = (id: number, rest = '') => ({
    text: `UPDATE probe SET value = value + 1 ${rest} WHERE id = $1`,
    parameters: [id],
  })

  test('a short outage only delays reads and transactions, and possibly lost changes are reported', async () => {
    const slow = 'FROM pg_sleep(0.5)'
    const reading = database.query(`SELECT 7 AS seven ${slow}`)
    const together = database.transaction([add(1, slow)])
    const alone = database.query(add(2, slow).text, [2])
    const refused = expect(alone).rejects.toThrow('may not have been saved')
    await wait(200)
    await own.takeAway()
    const late = readValue(1)
    await wait(1000)
    await own.giveBack()
    expect(await reading).toEqual([{ seven: 7 }])
    await refused
    await together
    expect(await late).toBeGreaterThanOrEqual(10)
    expect([await readValue(1), await readValue(2)]).toEqual([11, 20])
  })

  test('a long outage is reported, and requests work again when it ends', async () => {
    await own.takeAway()
    await expect(readValue(2)).rejects.toThrow('can’t be reached right now')
    await own.giveBack()
    expect(await readValue(2)).toBe(20)
  })

  test('requests wait for a free connection, and long or abandoned statements are stopped', async () => {
    const narrow = new ServerDatabase(own.address, 1)
    narrow.timeLimit = 1000
    const endless = 'SELECT count(*) FROM generate_series(1, 100000000000)'
    const slow = expect(narrow.query(endless)).rejects.toThrow('took too long')
    const next = Promise.all([1, 2, 3].map((value) => narrow.query('SELECT $1::int AS value', [value])))
    await slow
    expect(await next).toEqual([[{ value: 1 }], [{ value: 2 }], [{ value: 3 }]])

    narrow.timeLimit = 30_000
    const requester = { isGone: false }
    const unwanted = expect(runFor(requester, () => narrow.query(endless))).rejects.toThrow('Nobody waits')
    const after = narrow.query('SELECT 4 AS value')
    await wait(100)
    requester.isGone = true
    await unwanted
    expect(await after).toEqual([{ value: 4 }])
    await narrow.close()
  })

  test('conflicting transactions both succeed, and a failed one changes nothing', async () => {
    const before = [await readValue(1), await readValue(2)]
    const pause = { text: 'SELECT pg_sleep(0.3)' }
    await Promise.all([
      database.transaction([add(1), pause, add(2)]),
      database.transaction([add(2), pause, add(1)]),
    ])
    const half = [add(1), { text: 'SELECT 1 / 0' }]
    await expect(database.transaction(half)).rejects.toMatchObject({ code: '22012', statement: 1 })
    expect([await readValue(1), await readValue(2)]).toEqual(before.map((value) => value + 2))
  })

  test('statements still work after a table gets another column', async () => {
    const read = () => database.query('SELECT * FROM probe WHERE id = $1::int', [2])
    for (let times = 0; times < 40; times++) await read()
    await database.query('ALTER TABLE probe ADD COLUMN more int')
    expect(await Promise.all([1, 2, 3].map(read))).toMatchObject([1, 2, 3].map(() => [{ more: null }]))
  })

  test('a change by one process changes the stamp for others, too', async () => {
    const other = new ServerDatabase(own.address)
    const stamp = await other.stampOf(['probe'])
    await database.query('SELECT * FROM probe')
    expect(await other.stampOf(['probe'])).toBe(stamp)
    await database.transaction([add(1)])
    expect(await other.stampOf(['probe'])).not.toBe(stamp)
    await other.close()
  })

  test('requests succeed even if the server has only a few connections left', async () => {
    const address = new URL(own.address)
    const name = `${address.pathname.slice(1)}_reader`
    address.username = address.password = name
    await database.query(`CREATE ROLE ${name} LOGIN PASSWORD '${name}' CONNECTION LIMIT 2`)
    const reader = new ServerDatabase(address.href)
    const said = vi.spyOn(console, 'error')
    const asked = Array.from({ length: 100 }, () => reader.query('SELECT 7 AS seven FROM pg_sleep(0.02)'))
    expect(new Set((await Promise.all(asked)).map(([row]) => row.seven))).toEqual(new Set([7]))
    // The server isn't reported as unreachable.
    expect(said).not.toHaveBeenCalled()
    said.mockRestore()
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
      const said: string[] = []
      const one = await openServer(own.address, tables(name), (text) => said.push(text))
      await one.started?.()
      await one.close()
      return said.join()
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
