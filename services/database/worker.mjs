import { parentPort, workerData } from 'node:worker_threads'
import { PGlite } from '@electric-sql/pglite'
import { grids } from './grids.mjs'
import { postgis } from './postgis.mjs'
import repeat from './repeat.mjs'
import { syncing, syncingParameters } from './syncing.mjs'

const { folder, isPassing } = workerData
const database = await PGlite.create({
  dataDir: folder,
  extensions: { postgis, grids, ...(!isPassing && { syncing }) },
  startParams: isPassing
    ? [...PGlite.defaultStartParams, '-c', 'shared_buffers=4MB']
    : syncingParameters(PGlite.defaultStartParams),
})
await database.exec('CREATE EXTENSION IF NOT EXISTS postgis')
forgetInstallation()

let tidied = performance.now()
/** Bytes that it takes at most, once a statement has failed without a word: such a one doesn't give back what it took. */
const mostMemory = 1e9

parentPort.on('message', answer)
parentPort.postMessage({ ready: true, stamps: await stamps() })

/** What only an installation needs would take memory all the time. */
function forgetInstallation() {
  const { FS } = database.Module
  const folder = '/pglite/share/postgresql/extension'
  for (const name of FS.readdir(folder)) if (name.endsWith('.sql')) FS.unlink(`${folder}/${name}`)
}

/** The changes of each table so far; none before there are tables. */
async function stamps() {
  const { rows } = await database.query(workerData.readStamps).catch(() => ({ rows: [] }))
  return Object.fromEntries(rows.map(({ name, changes }) => [name, changes]))
}

/**
 * Else the log of changes would grow for ever, and each table with what its records were before: PostgreSQL leaves
 * that to other processes, which aren't there.
 */
async function tidy() {
  if (performance.now() - tidied < 5 * 60_000) return
  tidied = performance.now()
  for (const text of ['VACUUM', 'CHECKPOINT']) await database.exec(text).catch(() => {})
}

async function answer({ statements, transaction, close }) {
  let index = 0
  const isReading = statements?.every(({ text }) => /^\s*SELECT\b/i.test(text))
  const run = async (connection) => {
    const results = []
    for (index = 0; index < statements.length; index++) {
      const { text, parameters, data, required } = statements[index]
      const { rows, command } = await (isReading && !transaction
        ? repeat(database, text, parameters)
        : connection.query(text, parameters, data && { blob: new Blob([data]) }))
      // An exception of the geometry library ends a statement without a word, and sometimes all that follow.
      if (!command)
        throw Object.assign(new Error('The geometries cannot be computed with.'), { silent: true })
      if (required && !rows.length) throw new Error('There is no such record.')
      results.push(rows)
    }
    return results
  }
  try {
    if (close) {
      await database.close()
      return parentPort.postMessage({})
    }
    const results = await (transaction ? database.transaction(run) : run(database))
    parentPort.postMessage({ results, ...(!isReading && { stamps: await stamps() }) })
    if (!isReading) tidy()
  } catch (error) {
    const { message = String(error), code, silent } = error ?? {}
    const isSpent = silent && database.Module.HEAPU8.length > mostMemory
    parentPort.postMessage({ error: { message, code, silent, statement: index }, isSpent })
  }
}
