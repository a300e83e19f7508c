import { cpSync, mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test, vi } from 'vitest'
import ServiceFault from '../ServiceFault'
import { runFor } from '../turns/requesters'
import EmbeddedDatabase from './EmbeddedDatabase'
import prepareEmptyDatabase from './prepareEmptyDatabase'
import { countChangesOf, countingStatements } from './stamps'

test('an endless statement is stopped, and saved records stay', async () => {
  const cache = fileURLToPath(new URL('../../node_modules/.cache/services/', import.meta.url))
  const prepared = readdirSync(cache).find((name) => /^database-\w{12}$/.test(name))
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  if (prepared) cpSync(join(cache, prepared), folder, { recursive: true })
  const database = new EmbeddedDatabase(folder)
  try {
    await database.ready
    await database.query('CREATE TABLE probe (id int)')
    await database.query('INSERT INTO probe VALUES (1)')
    // On a busy machine, the other statements also need some of this time.
    database.timeLimit = 3000
    const endless = database.query('SELECT count(*) FROM generate_series(1, 100000000000)')
    const next = database.query('SELECT id FROM probe')
    await expect(endless).rejects.toThrow('took too long')
    expect(await next).toEqual([{ id: 1 }])

    // Reads are skipped if nobody waits for them anymore, but changes never are. Fast statements overtake slow ones.
    const slow = 'SELECT pg_sleep(0.1)'
    await database.query(slow)
    const requester = { isGone: false }
    const order: string[] = []
    const run = (text: string) => database.query(text).then(() => order.push(text))
    await Promise.all([
      database.query('SELECT 1'),
      expect(runFor(requester, () => database.query('SELECT 2'))).rejects.toThrow('No one is waiting'),
      runFor(requester, () => database.query('INSERT INTO probe VALUES (2)')),
      run(slow),
      run('SELECT 3'),
      (requester.isGone = true),
    ])
    expect(order).toEqual(['SELECT 3', slow])
    expect(await database.query('DELETE FROM probe WHERE id = 2 RETURNING id')).toEqual([{ id: 2 }])

    for (const statement of [...countingStatements, countChangesOf('probe')])
      await database.query(statement.text)
    const stamps = [await database.stampOf(['probe', 'prepared'])]
    await database.query('SELECT id FROM probe')
    expect(await database.stampOf(['probe', 'prepared'])).toBe(stamps[0])
    for (const text of [
      'INSERT INTO probe VALUES (3)',
      'WITH gone AS (DELETE FROM probe WHERE id = 3 RETURNING id) SELECT * FROM gone',
    ]) {
      await database.query(text)
      stamps.push(await database.stampOf(['probe', 'prepared']))
    }
    expect(new Set(stamps).size).toBe(3)

    // Even a single transaction can have more new statements than are remembered.
    const many = Array.from({ length: 301 }, (_, index) => ({ text: `SELECT ${index} AS index` }))
    expect((await database.transaction(many)).at(-1)).toEqual([{ index: 300 }])

    const failing = [{ text: 'INSERT INTO probe VALUES (2)' }, { text: 'SELECT 1 / 0' }]
    await expect(database.transaction(failing)).rejects.toMatchObject({ code: '22012', statementIndex: 1 })
    expect(await database.query('SELECT id FROM probe')).toEqual([{ id: 1 }])

    // The database may be unable to restart for a while, as on a full disk.
    const [systemFolder, movedFolder] = [join(folder, 'global'), join(folder, 'away')]
    database.timeLimit = 500
    const tooLong = database.query('SELECT pg_sleep(60)')
    renameSync(systemFolder, movedFolder)
    await expect(tooLong).rejects.toThrow('took too long')
    await expect(database.query('SELECT 1')).rejects.toThrow('can’t be reached')
    renameSync(movedFolder, systemFolder)
    database.timeLimit = 30_000
    expect(await database.query('SELECT id FROM probe')).toEqual([{ id: 1 }])
  } finally {
    await database.close()
    rmSync(folder, { recursive: true, force: true })
  }
  await expect(database.query('SELECT 1')).rejects.toThrow('closed')
})

test('the geometry library can be stopped, and if it fails, only the current statement is lost', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  cpSync(await prepareEmptyDatabase(), folder, { recursive: true })
  const database = new EmbeddedDatabase(folder)
  const consoleError = vi.spyOn(console, 'error')
  try {
    await database.ready
    await database.query('CREATE TABLE shapes (id int, shape geometry)')
    const crossed = "'POLYGON((0 0,1 1,1 0,0 1,0 0))'::geometry"
    await database.query(`INSERT INTO shapes VALUES (1, 'POINT(0 0)'), (2, ${crossed})`)
    // Saving half of this would be worse than saving nothing.
    const difference = `UPDATE shapes SET shape = ST_Difference(shape, 'POLYGON((0 0,1 0.5,1 0,0 1,0 0))')`
    await expect(database.transaction([{ text: difference }])).rejects.toThrow('can’t be processed')
    expect(await database.query('SELECT id FROM shapes WHERE ST_NPoints(shape) > 0')).toHaveLength(2)

    database.timeLimit = 800
    const spots = 'SELECT ST_Collect(ST_MakePoint(random() * 100, random() * 100)) AS all'
    const endless = database.query(
      `SELECT ST_Area(ST_Buffer("all", 5)) FROM (${spots} FROM generate_series(1, 30000)) AS spots`,
    )
    const next = database.query('SELECT 1 AS one')
    await expect(endless).rejects.toThrow('took too long')
    expect(await next).toEqual([{ one: 1 }])
    expect(consoleError).not.toHaveBeenCalled()
  } finally {
    consoleError.mockRestore()
    await database.close()
    rmSync(folder, { recursive: true, force: true })
  }
})

test("an engine without records ends if it can't restart, so that another one can replace it", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'database-'))
  cpSync(await prepareEmptyDatabase(), folder, { recursive: true })
  const database = new EmbeddedDatabase(folder, { isTemporary: true })
  try {
    await database.ready
    database.timeLimit = 500
    const tooLong = database.query('SELECT pg_sleep(60)')
    rmSync(join(folder, 'global'), { recursive: true })
    await expect(tooLong).rejects.toThrow('took too long')
    await expect(database.query('SELECT 1')).rejects.not.toBeInstanceOf(ServiceFault)
  } finally {
    await database.close()
    rmSync(folder, { recursive: true, force: true })
  }
})
