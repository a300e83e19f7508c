import { parentPort, workerData } from 'node:worker_threads'
import { PGlite } from '@electric-sql/pglite'
import { postgis } from '@electric-sql/pglite-postgis'
import { grids } from './grids.mjs'
import repeat from './repeat.mjs'

const database = await PGlite.create({ dataDir: workerData.folder, extensions: { postgis, grids } })
await database.exec('CREATE EXTENSION IF NOT EXISTS postgis')
forgetInstallation()

parentPort.on('message', answer)
parentPort.postMessage({ ready: true, stamps: await stamps() })

/** What only an installation needs, and parts that nobody uses, would take 60 MB all the time. */
function forgetInstallation() {
  const { FS } = database.Module
  for (const folder of ['share/postgresql/extension', 'lib/postgresql'].map((path) => `/pglite/${path}`)) {
    for (const name of FS.readdir(folder)) {
      if (/\.sql$|^postgis_(raster|topology)/.test(name)) FS.unlink(`${folder}/${name}`)
    }
  }
}

/** The changes of each table so far; none before there are tables. */
async function stamps() {
  const { rows } = await database.query(workerData.readStamps).catch(() => ({ rows: [] }))
  return Object.fromEntries(rows.map(({ name, changes }) => [name, changes]))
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
  } catch (error) {
    const { message = String(error), code, silent } = error ?? {}
    parentPort.postMessage({ error: { message, code, silent, statement: index } })
  }
}
