import cluster from 'node:cluster'
import { setTimeout as wait } from 'node:timers/promises'
import measureReaders from '../tests/bench/readers.mjs'
import startServices from './services.mjs'
import startProcesses, { readProcessCount } from './startProcesses.mjs'
import { median, round } from './statistics.mjs'

const seconds = 10

/** Measures responses per second while 1, 20, and 200 people view maps. */
export default async function benchReaders() {
  const processCount = readProcessCount()
  /** The memory of each process, in bytes. */
  const memory = new Map()
  const start = () => startServices(0, { folder: null, onProgress: () => {} })
  if (cluster.isWorker) {
    await start()
    return setInterval(() => process.send(process.memoryUsage.rss()), 500)
  }
  cluster.on('message', ({ id }, size) => memory.set(id, size))
  // Start without a cache, so that tiles are drawn as on a new installation.
  const services = await (processCount > 1 ? startProcesses(processCount) : start())
  try {
    while (processCount > 1 && memory.size < processCount) await wait(100)
    await measureReaders(services.url, { readers: 4, seconds: 3 })
    const table = {}
    for (const readers of [1, 20, 200]) {
      const times = await measureReaders(services.url, { readers, seconds })
      if (processCount === 1) memory.set(0, process.memoryUsage.rss())
      const all = Object.values(times).flat()
      table[readers] = {
        'responses per second': round(all.length / seconds),
        'per image (ms)': round(median(times.image)),
        'per click (ms)': round(median(times.click)),
        'slowest 5% of clicks (ms)': round(getSlowest(times.click)),
        'memory (MB)': round([...memory.values()].reduce((sum, size) => sum + size) / 2 ** 20),
      }
    }
    console.log('People viewing maps at the same time')
    console.table(table)
  } finally {
    await services.close()
  }
}

function getSlowest(times) {
  return times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.95)]
}
