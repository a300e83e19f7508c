import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runFor } from '../turns/requesters'
import Calculator from './Calculator'
import type Database from './Database'

test("a long computation for one visitor doesn't hold up others", async () => {
  const calculator = new Calculator()
  const database = { computingLimit: 6000 } as Database
  const compute = (visitor: string, text: string) =>
    runFor({ visitor, isGone: false }, () => calculator.compute(database, text, []))
  try {
    const order: string[] = []
    const points = 'SELECT ST_Collect(ST_MakePoint(random() * 100, random() * 100)) AS all'
    const endless = `SELECT ST_Area(ST_Buffer("all", 5)) FROM (${points} FROM generate_series(1, 100000)) AS spots`
    const long = expect(compute('mallory', endless)).rejects.toThrow('too long')
    const others = ['mallory', 'anna'].map((visitor) =>
      compute(visitor, 'SELECT 1 AS one').then(([{ one }]) => order.push(`${visitor} ${one}`)),
    )
    await Promise.all([long.then(() => order.push('long')), ...others])
    expect(order).toEqual(['anna 1', 'long', 'mallory 1'])
  } finally {
    await calculator.close()
  }
})

test('a canceled computation stops at once, and the next one starts', async () => {
  const calculator = new Calculator()
  const controller = new AbortController()
  const run = (text: string, { signal }: { signal?: AbortSignal } = {}) =>
    calculator.withEngine(
      (engine) => {
        if (signal) controller.abort(new Error('It was canceled.'))
        return engine.query(text)
      },
      600_000,
      { signal },
    )
  try {
    await expect(run('SELECT pg_sleep(600)', controller)).rejects.toThrow('canceled')
    expect(await run('SELECT 1 AS one')).toEqual([{ one: 1 }])
  } finally {
    await calculator.close()
  }
})

test('temporary files of killed processes are removed', async () => {
  const folderOf = (processId: number) => join(tmpdir(), `calculator-${processId}-test`)
  const folders = [spawnSync(process.execPath, ['--version']).pid, process.pid].map(folderOf)
  for (const folder of folders) mkdirSync(folder)
  const calculator = new Calculator()
  try {
    await calculator.compute({ computingLimit: 6000 } as Database, 'SELECT 1', [])
    expect(folders.map((folder) => existsSync(folder))).toEqual([false, true])
  } finally {
    await calculator.close()
    for (const folder of folders) rmSync(folder, { recursive: true, force: true })
  }
})
