import cluster from 'node:cluster'
import { setTimeout as wait } from 'node:timers/promises'
import UserError from './UserError.mjs'

/** The number of processes, from PROCESSES. Several processes need a separate database server. */
export function readProcessCount() {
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
 * Limits the freed memory that a process keeps. With the system's defaults, it keeps half a gigabyte after an hour of
 * maps. With much lower limits, maps are drawn more slowly, because each image gets its memory from the system again.
 * Processes only read these settings when they start.
 */
const memorySettings = {
  MALLOC_ARENA_MAX: 4,
  MALLOC_MMAP_THRESHOLD_: 8 * 1024 * 1024,
  MALLOC_TRIM_THRESHOLD_: 4 * 1024 * 1024,
  MIMALLOC_PURGE_DELAY: 0,
}

/**
 * Starts this command in one or more processes that share a port, and replaces those that fail. Resolves as soon as the
 * first one is ready.
 */
export default async function startProcesses(count) {
  let isServing = false
  let isEnding = false
  const stop = (signal) => {
    isEnding = true
    // On Windows, this would kill the processes. There, they get the signal from the terminal and end properly.
    if (process.platform === 'win32' && signal !== 'SIGTERM') return
    for (const { process: child } of Object.values(cluster.workers)) child.kill(signal)
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, stop)
  cluster.on('exit', async ({ process: { pid } }, code, signal) => {
    if (isEnding) return
    // The first process has already printed the error, which would only occur again.
    if (!isServing) process.exit(1)
    console.error(`Process ${pid} has stopped (${signal ?? code}) and is being replaced.`)
    await wait(1000)
    if (!isEnding) cluster.fork(memorySettings)
  })
  // Let each process accept its own connections. One that is passed to a process that has just died would wait forever.
  cluster.schedulingPolicy = cluster.SCHED_NONE
  // The first process prepares the data and reports its progress. The others start when that is done.
  cluster.fork(memorySettings)
  const port = await new Promise((resolve) =>
    cluster.once('listening', (_, address) => resolve(address.port)),
  )
  isServing = true
  for (let index = 1; index < count; index++) cluster.fork(memorySettings)
  return { url: `http://localhost:${port}`, close: () => stop('SIGTERM') }
}
