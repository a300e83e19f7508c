import { setTimeout as wait } from 'node:timers/promises'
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
    for (const [name, ask] of [['nothing', async () => {}], ...hostile]) {
      const start = performance.now()
      const reading = measureReaders(address, { readers: 20, seconds, pause })
      await wait(1000)
      await ask(address, token)
      const times = Object.values(await reading).flat()
      // Answers that come after the end aren't among them.
      const late = performance.now() - start - seconds * 1000 - pause
      table[name] = { 'longest wait (ms)': round(Math.max(late, ...times)), aim: 'at most 1000' }
    }
    console.log('Twenty people look at maps while somebody sends')
    console.table(table)
  } finally {
    await services.close()
  }
}
