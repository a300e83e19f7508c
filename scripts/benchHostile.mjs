import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { parentPort, Worker, workerData } from 'node:worker_threads'
import measureReaders from '../tests/bench/readers.mjs'
import { round } from './figures.mjs'
import startServices from './services.mjs'

const seconds = 4
/** Milliseconds that somebody looks at what came. */
const pause = 300

/** How long twenty people who look at maps wait while somebody sends what is made to hold them up. */
export default async function benchHostile() {
  const services = await startServices(0, { folder: null, onProgress: () => {} })
  try {
    const { address, accounts } = services
    const { default: hostile, post } = await import('../services/hostile.fixture.ts')
    const { token } = await post('/portal/sharing/rest/generateToken', accounts.publisher)(address)
    await measureReaders(address, { readers: 20, seconds: 2 * seconds, pause })
    const table = {}
    /** The longest wait of anybody while something is asked. */
    const measure = async (ask) => {
      const start = performance.now()
      const reading = measureReaders(address, { readers: 20, seconds, pause }).then((times) => {
        // Answers that come after the end aren't among them.
        const late = performance.now() - start - seconds * 1000 - pause
        return round(Math.max(late, ...Object.values(times).flat()))
      })
      await wait(1000)
      await ask()
      return reading
    }
    // To write such requests takes long as well: not from the services' own time.
    const asker = new Worker(new URL(import.meta.url), { workerData: { hostile: address, token } })
    await once(asker, 'message')
    for (const [index, [name]] of hostile.entries()) {
      // The machine may have other work, too.
      const usual = await measure(() => {})
      const longest = await measure(() => {
        asker.postMessage(index)
        return once(asker, 'message')
      })
      table[name] = { 'longest wait (ms)': longest, 'without it': usual, aim: 'at most 1000' }
    }
    await asker.terminate()
    console.log('Twenty people look at maps while somebody sends')
    console.table(table)
  } finally {
    await services.close()
  }
}

if (parentPort && workerData?.hostile) {
  const { register } = await import('tsx/esm/api')
  register()
  const { default: hostile } = await import('../services/hostile.fixture.ts')
  parentPort.on('message', async (index) => {
    const [, ask] = hostile[index]
    await ask(workerData.hostile, workerData.token)
    parentPort.postMessage('done')
  })
  parentPort.postMessage('ready')
}
