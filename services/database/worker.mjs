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
/** To make a new one takes a second engine, whose memory is its own. */
const isMade = existsSync(join(folder, 'PG_VERSION'))
/** Why it doesn't start, which PostgreSQL tells its log alone. */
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

/** PostgreSQL's word for a statement that was stopped, by somebody or by an exception of the geometry library. */
const stopped = '57014'
/** Bytes that it takes at most after one: the library doesn't give back all that it took. */
const mostMemory = 1e9
/** Signs of a statement that is worth remembering. */
const longestText = 20_000
const flags = isMade && flagsOf()

parentPort.on('message', answer)
parentPort.postMessage({ ready: true, flags, clock: clock(), stamps: await stamps() })

/** Where others can read for how many nanoseconds this thread has worked; nowhere but on Linux. */
function clock() {
  try {
    return join('/proc', readlinkSync('/proc/thread-self'), 'schedstat')
  } catch {}
}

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

/** Brings a change in parts to its end: once the first one counts, all do. */
async function settle() {
  const { rows } = await database.query('SELECT gid FROM pg_prepared_xacts ORDER BY gid::int DESC')
  const end = rows.at(-1)?.gid === '0' ? 'ROLLBACK' : 'COMMIT'
  for (const { gid } of rows) await database.exec(`${end} PREPARED '${gid}'`)
}

async function answer({ statements = [], transaction, isWhole, settles, close }) {
  let index = 0
  const isReading = statements.every(({ text }) => /^\s*SELECT\b/i.test(text))
  // Most come again and again.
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
  // The one before may have ended just when it was to be stopped.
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
