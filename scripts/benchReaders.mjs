import measureReaders from '../tests/bench/readers.mjs'
import { median, round } from './figures.mjs'
import startServices from './services.mjs'

const seconds = 10

/** Answers a second while one, twenty and two hundred people look at maps. */
export default async function benchReaders() {
  // Nothing is kept from before: tiles are drawn as in a city's first days.
  const services = await startServices(0, { folder: null })
  try {
    await measureReaders(services.address, { readers: 4, seconds: 3 })
    const table = {}
    for (const readers of [1, 20, 200]) {
      const times = await measureReaders(services.address, { readers, seconds })
      const all = Object.values(times).flat()
      table[readers] = {
        'answers a second': round(all.length / seconds),
        'a picture (ms)': round(median(times.picture)),
        'a click (ms)': round(median(times.click)),
        'slowest twentieth of clicks (ms)': round(slowest(times.click)),
        'memory (MB)': round(process.memoryUsage().rss / 2 ** 20),
      }
    }
    console.log('People who look at maps at once')
    console.table(table)
  } finally {
    await services.close()
  }
}

function slowest(times) {
  return times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.95)]
}
