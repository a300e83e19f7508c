import { parentPort, workerData } from 'node:worker_threads'
import { PGlite } from '@electric-sql/pglite'
import { postgis } from '@electric-sql/pglite-postgis'

const database = await PGlite.create({ dataDir: workerData.folder ?? undefined, extensions: { postgis } })
await database.exec('CREATE EXTENSION IF NOT EXISTS postgis')

let last = Promise.resolve()
parentPort.on('message', (message) => {
  last = last.then(() => answer(message))
})
parentPort.postMessage({ ready: true })

async function answer({ id, statements, transaction, close }) {
  try {
    if (close) {
      await database.close()
      return parentPort.postMessage({ id })
    }
    const run = async (connection) => {
      let rows = []
      for (const { text, parameters } of statements) rows = (await connection.query(text, parameters)).rows
      return rows
    }
    parentPort.postMessage({ id, rows: await (transaction ? database.transaction(run) : run(database)) })
  } catch (error) {
    parentPort.postMessage({ id, error: String(error?.message ?? error) })
  }
}
