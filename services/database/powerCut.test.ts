import { once } from 'node:events'
import { cpSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { expect, test } from 'vitest'
import EmbeddedDatabase from './EmbeddedDatabase'
import { stampsQuery } from './stamps'

const pathOf = (path: string) => fileURLToPath(new URL(path, import.meta.url))

test.runIf(process.platform === 'linux')('a power failure loses nothing that was confirmed', async () => {
  const [folder, survivingFolder] = ['before', 'after'].map((name) => mkdtempSync(join(tmpdir(), `${name}-`)))
  const cache = pathOf('../../node_modules/.cache/services/')
  const prepared = readdirSync(cache).find((name) => /^database-\w{12}$/.test(name))!
  for (const copy of [folder, survivingFolder]) cpSync(join(cache, prepared), copy, { recursive: true })
  const worker = new Worker(pathOf('./worker.mjs'), {
    workerData: { folder, readStamps: stampsQuery },
    execArgv: ['--require', pathOf('../../tests/simulatePowerCut.cjs')],
    env: { SYNCED_FOLDER: folder, SYNCED_FILES: survivingFolder },
  })
  let database: EmbeddedDatabase | undefined
  try {
    await once(worker, 'message')
    for (const texts of [
      ['CREATE TABLE probe (id int)'],
      ['INSERT INTO probe VALUES (1)'],
      // After a checkpoint, the log no longer restores earlier changes, so they must be in the other files.
      ['CHECKPOINT'],
      ['INSERT INTO probe VALUES (2)'],
      // Once the first part of a transaction is committed, all parts count.
      ['INSERT INTO probe VALUES (3)', "PREPARE TRANSACTION '0'"],
      ['INSERT INTO probe VALUES (4)', "PREPARE TRANSACTION '1'"],
      ["COMMIT PREPARED '0'"],
    ]) {
      worker.postMessage({ statements: texts.map((text) => ({ text })), transaction: texts.length > 1 })
      expect((await once(worker, 'message'))[0]).not.toHaveProperty('error')
    }
    await worker.terminate()

    database = new EmbeddedDatabase(survivingFolder)
    const read = () => database!.query('SELECT id FROM probe ORDER BY id')
    expect(await read()).toEqual([1, 2, 3, 4].map((id) => ({ id })))
    await database.transaction([{ text: 'DELETE FROM probe' }, { text: "PREPARE TRANSACTION '0'" }])
    await database.close()
    database = new EmbeddedDatabase(survivingFolder)
    expect(await read()).toHaveLength(4)
  } finally {
    await worker.terminate()
    await database?.close()
    for (const copy of [folder, survivingFolder]) rmSync(copy, { recursive: true, force: true })
  }
})
