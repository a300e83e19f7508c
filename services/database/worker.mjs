import { existsSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { PGlite, types } from '@electric-sql/pglite'
import { grids } from './grids.mjs'
import { getFlags, interruptExtension, takeFailure } from './interrupting.mjs'
import { postgis } from './postgis.mjs'
import runPrepared from './runPrepared.mjs'
import { syncing, syncingParameters } from './syncing.mjs'

const { folder, isTemporary } = workerData
/** Creating a database takes a second engine with its own memory, so only existing databases can use `interrupting`. */
const exists = existsSync(join(folder, 'PG_VERSION'))
/** Why the database doesn't start. PostgreSQL only writes that to its log. */
let reason = ''
const database = await PGlite.create({
  dataDir: folder,
  onStderr: (line) => {
    reason ||= /\b(?:FATAL|PANIC): +(.+)/.exec(line)?.[1] ?? ''
  },
  extensions: {
    postgis,
    grids,
    ...(exists && { interrupting: interruptExtension }),
    ...(!isTemporary && { syncing }),
  },
  // As in the database itself, times are in UTC. By default, they would be in the machine's time zone.
  parsers: { [types.TIMESTAMP]: (text) => new Date(`${text}Z`) },
  startParams: isTemporary
    ? [...PGlite.defaultStartParams, '-c', 'shared_buffers=4MB']
    : [...syncingParameters(PGlite.defaultStartParams), '-c', 'max_prepared_transactions=100'],
}).catch((error) => {
  throw reason ? new Error(reason) : error
})
await database.exec('CREATE EXTENSION IF NOT EXISTS postgis')
deleteInstallationFiles()
await endPreparedTransaction()

/** PostgreSQL's code for a statement that was stopped, on purpose or by an exception in the geometry library. */
const canceledCode = '57014'
/** If memory exceeds this many bytes after such a statement, the database restarts. The library doesn't free it all. */
const maxMemory = 1e9
/** The maximum length of a statement to remember. */
const maxPreparedLength = 20_000
const flags = exists && getFlags()

parentPort.on('message', handleMessage)
parentPort.postMessage({ ready: true, flags, cpuTimeFile: findCpuTimeFile(), stamps: await readStamps() })

/** The file with this thread's CPU time in nanoseconds. It only exists on Linux. */
function findCpuTimeFile() {
  try {
    return join('/proc', readlinkSync('/proc/thread-self'), 'schedstat')
  } catch {}
}

/** Removes files that are only needed to install extensions, and would take up memory all the time. */
function deleteInstallationFiles() {
  const { FS } = database.Module
  const folder = '/pglite/share/postgresql/extension'
  for (const name of FS.readdir(folder)) if (name.endsWith('.sql')) FS.unlink(`${folder}/${name}`)
}

/** The number of changes to each table. Empty before there are tables. */
async function readStamps() {
  const { rows } = await database.query(workerData.readStamps).catch(() => ({ rows: [] }))
  return Object.fromEntries(rows.map(({ name, changes }) => [name, changes]))
}

/** Ends a transaction in parts: if its first part was committed, all others are, too. */
async function endPreparedTransaction() {
  const { rows } = await database.query('SELECT gid FROM pg_prepared_xacts ORDER BY gid::int DESC')
  const command = rows.at(-1)?.gid === '0' ? 'ROLLBACK' : 'COMMIT'
  for (const { gid } of rows) await database.exec(`${command} PREPARED '${gid}'`)
}

async function handleMessage({ statements = [], transaction, isSeparateChange, endsTransaction, close }) {
  let index = 0
  const isReadOnly = statements.every(({ text }) => /^\s*SELECT\b/i.test(text))
  // Most statements run again and again, so the database should parse them only once.
  const isReusable = ({ text, data }) =>
    !data && text.length < maxPreparedLength && /^\s*(SELECT|INSERT|UPDATE|DELETE)\b/i.test(text)
  const run = async (connection) => {
    const results = []
    for (index = 0; index < statements.length; index++) {
      const { text, parameters, data, required } = statements[index]
      const { rows } = await (isReusable(statements[index])
        ? runPrepared(database, text, parameters)
        : connection.query(text, parameters, data && { blob: new Blob([data]) }))
      if (rows.length < required)
        throw Object.assign(new Error('There is no such record.'), { code: workerData.noDataFound })
      results.push(rows)
    }
    return results
  }
  // Reset the flags, because the previous statement may have ended just before it was stopped.
  for (const flag of flags?.indexes ?? []) flags.numbers[flag] = 0
  try {
    if (close) {
      await database.close()
      return parentPort.postMessage({})
    }
    if (isSeparateChange) await endPreparedTransaction()
    const results = await (transaction ? database.transaction(run) : run(database))
    if (endsTransaction) await endPreparedTransaction()
    parentPort.postMessage({ results, ...(!isReadOnly && { stamps: await readStamps() }) })
  } catch (error) {
    const { message = String(error), code } = error ?? {}
    const reported = takeFailure() ? { message: 'The geometries can’t be processed.' } : { message, code }
    parentPort.postMessage({
      error: { ...reported, statement: index },
      needsRestart: code === canceledCode && (await needsRestart()),
    })
  }
}

async function needsRestart() {
  const { rows } = await database.query('SELECT 1').catch(() => ({}))
  return !rows?.length || database.Module.HEAPU8.length > maxMemory
}
