import { existsSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { PGlite } from '@electric-sql/pglite'
import { grids } from './grids.mjs'
import { flagsOf, interrupting, takeFailure } from './interrupting.mjs'
import { postgis } from './postgis.mjs'
import repeat from './repeat.mjs'
import { syncing, syncingParameters } from './syncing.mjs'

const { folder, isPassing } = workerData
/** Creating a database takes a second engine with its own memory, so only existing databases can use `interrupting`. */
const isMade = existsSync(join(folder, 'PG_VERSION'))
/** Why the database doesn't start. PostgreSQL only writes that to its log. */
let reason = ''
const database = await PGlite.create({
  dataDir: folder,
  onStderr: (line) => {
    reason ||= /\b(?:FATAL|PANIC): +(.+)/.exec(line)?.[1] ?? ''
  },
  extensions: { postgis, grids, ...(isMade && { interrupting }), ...(!isPassing && { syncing }) },
  startParams: isPassing
    ? [...PGlite.defaultStartParams, '-c', 'shared_buffers=4MB']
    : [...syncingParameters(PGlite.defaultStartParams), '-c', 'max_prepared_transactions=100'],
}).catch((error) => {
  throw reason ? new Error(reason) : error
})
await database.exec('CREATE EXTENSION IF NOT EXISTS postgis')
forgetInstallation()
await settle()

/** PostgreSQL's code for a statement that was stopped, on purpose or by an exception in the geometry library. */
const stopped = '57014'
/** If memory exceeds this many bytes after such a statement, the database restarts. The library doesn't free it all. */
const mostMemory = 1e9
/** The maximum length of a statement to remember. */
const longestText = 20_000
const flags = isMade && flagsOf()

parentPort.on('message', answer)
parentPort.postMessage({ ready: true, flags, clock: clock(), stamps: await stamps() })

/** The file that tells others how many nanoseconds this thread has worked. It only exists on Linux. */
function clock() {
  try {
    return join('/proc', readlinkSync('/proc/thread-self'), 'schedstat')
  } catch {}
}

/** Removes files that are only needed to install extensions, and would take up memory all the time. */
function forgetInstallation() {
  const { FS } = database.Module
  const folder = '/pglite/share/postgresql/extension'
  for (const name of FS.readdir(folder)) if (name.endsWith('.sql')) FS.unlink(`${folder}/${name}`)
}

/** The number of changes to each table. Empty before there are tables. */
async function stamps() {
  const { rows } = await database.query(workerData.readStamps).catch(() => ({ rows: [] }))
  return Object.fromEntries(rows.map(({ name, changes }) => [name, changes]))
}

/** Ends a transaction in parts: if its first part was committed, all others are, too. */
async function settle() {
  const { rows } = await database.query('SELECT gid FROM pg_prepared_xacts ORDER BY gid::int DESC')
  const end = rows.at(-1)?.gid === '0' ? 'ROLLBACK' : 'COMMIT'
  for (const { gid } of rows) await database.exec(`${end} PREPARED '${gid}'`)
}

async function answer({ statements = [], transaction, isWhole, settles, close }) {
  let index = 0
  const isReading = statements.every(({ text }) => /^\s*SELECT\b/i.test(text))
  // Most statements run again and again, so the database should parse them only once.
  const isRepeated = ({ text, data }) =>
    !data && text.length < longestText && /^\s*(SELECT|INSERT|UPDATE|DELETE)\b/i.test(text)
  const run = async (connection) => {
    const results = []
    for (index = 0; index < statements.length; index++) {
      const { text, parameters, data, required } = statements[index]
      const { rows } = await (isRepeated(statements[index])
        ? repeat(database, text, parameters)
        : connection.query(text, parameters, data && { blob: new Blob([data]) }))
      if (rows.length < required)
        throw Object.assign(new Error('There is no such record.'), { code: workerData.missing })
      results.push(rows)
    }
    return results
  }
  // Reset the flags, because the previous statement may have ended just before it was stopped.
  for (const place of flags?.places ?? []) flags.numbers[place] = 0
  try {
    if (close) {
      await database.close()
      return parentPort.postMessage({})
    }
    if (isWhole) await settle()
    const results = await (transaction ? database.transaction(run) : run(database))
    if (settles) await settle()
    parentPort.postMessage({ results, ...(!isReading && { stamps: await stamps() }) })
  } catch (error) {
    const { message = String(error), code } = error ?? {}
    const told = takeFailure() ? { message: 'The geometries can’t be processed.' } : { message, code }
    parentPort.postMessage({
      error: { ...told, statement: index },
      isSpent: code === stopped && (await isSpent()),
    })
  }
}

async function isSpent() {
  const { rows } = await database.query('SELECT 1').catch(() => ({}))
  return !rows?.length || database.Module.HEAPU8.length > mostMemory
}
