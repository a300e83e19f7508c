import cluster from 'node:cluster'
import { setTimeout as wait } from 'node:timers/promises'
import UserError from './UserError.mjs'

/** How many processes PROCESSES names. They only work together on a database of their own. */
export function readProcesses() {
  const { PROCESSES: text = '1', DATABASE_URL: database } = process.env
  const count = Number(text)
  if (!Number.isInteger(count) || count < 1)
    throw new UserError(`PROCESSES must be a whole number of 1 or more, but it is "${text}".`)
  if (count > 1 && !database)
    throw new UserError(
      'Running several processes requires a PostgreSQL server. Set DATABASE_URL to its database.',
    )
  return count
}

/**
 * What is freed goes back to the system at once, and isn't kept for later: after an hour of maps that is half a gigabyte.
 * A process has to know it from its begin.
 */
const frugal = { MALLOC_MMAP_THRESHOLD_: 262144, MALLOC_TRIM_THRESHOLD_: 262144, MIMALLOC_PURGE_DELAY: 0 }

/**
 * Starts this command in one or several processes that share one port, and replaces those that fail. Answers as soon as the
 * first one does.
 */
export default async function startProcesses(count) {
  let isServing = false
  let isEnding = false
  const end = (signal) => {
    isEnding = true
    // To Windows that is an end by force. There each of them hears the terminal itself, and ends in peace.
    if (process.platform === 'win32' && signal !== 'SIGTERM') return
    for (const { process: child } of Object.values(cluster.workers)) child.kill(signal)
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, end)
  cluster.on('exit', async ({ process: { pid } }, code, signal) => {
    if (isEnding) return
    // What is wrong from the start stands above, and would be wrong again.
    if (!isServing) process.exit(1)
    console.error(`Process ${pid} has stopped (${signal ?? code}) and is being replaced.`)
    await wait(1000)
    if (!isEnding) cluster.fork(frugal)
  })
  // Each process takes its connections itself: one handed to a process that has just died would wait for ever.
  cluster.schedulingPolicy = cluster.SCHED_NONE
  // The first one tells how far it is with the data; then there's nothing left to prepare for the others.
  cluster.fork(frugal)
  const port = await new Promise((resolve) =>
    cluster.once('listening', (_, address) => resolve(address.port)),
  )
  isServing = true
  for (let index = 1; index < count; index++) cluster.fork(frugal)
  return { address: `http://localhost:${port}`, close: () => end('SIGTERM') }
}
