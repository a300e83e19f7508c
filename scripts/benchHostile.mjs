import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { parentPort, Worker, workerData } from 'node:worker_threads'
import { root } from './execute.mjs'
import { round } from './figures.mjs'
import startServices from './services.mjs'

const rest = '/server/rest/services'
/** What an ordinary client requests every 100 ms. */
const questions = {
  'a file': () => '/config.json',
  'a tile': (count) => `${rest}/Light/MapServer/tile/6/${20 + (count % 8)}/${12 + (count % 11)}`,
  'a record': (count) => `${rest}/World/MapServer/0/query?f=json&objectIds=${count + 1}`,
}

/**
 * Measures how long others wait while a client sends requests that are designed to hold them up. `word` selects
 * requests by name.
 */
export default async function benchHostile(word = '') {
  const application = join(root, 'app')
  const services = await startServices(0, { folder: null, application, onProgress: () => {} })
  try {
    const { address, accounts } = services
    const { default: hostile, post } = await import('../services/hostile.fixture.ts')
    const { token } = await post('/portal/sharing/rest/generateToken', accounts.publisher)(address)
    // Use separate threads: writing such requests takes a while, too, and mustn't count as waiting.
    const [asker, reader] = ['asker', 'reader'].map(
      (role) => new Worker(new URL(import.meta.url), { workerData: { role, address, token } }),
    )
    await Promise.all([once(asker, 'message'), once(reader, 'message')])
    const measure = async (work) => {
      reader.postMessage('begin')
      await work()
      reader.postMessage('end')
      return (await once(reader, 'message'))[0]
    }
    // Warm up first, because threads only start when they are needed.
    await measure(() => wait(5000))
    const table = {}
    for (const [index, [name]] of hostile.entries()) {
      if (!name.includes(word)) continue
      // The machine may be busy with other work, so measure the waits without the requests, too.
      const usual = await measure(() => wait(1000))
      const longest = await measure(() => {
        asker.postMessage(index)
        return once(asker, 'message')
      })
      table[name] = {
        ...longest,
        'without the requests': Math.max(...Object.values(usual)),
        aim: 'at most 1000',
      }
    }
    await Promise.all([asker.terminate(), reader.terminate()])
    console.log('Longest waits (ms) while a client sends')
    console.table(table)
  } finally {
    await services.close()
  }
}

if (workerData?.role === 'asker') {
  const { register } = await import('tsx/esm/api')
  register()
  const { default: hostile } = await import('../services/hostile.fixture.ts')
  parentPort.on('message', async (index) => {
    const [, ask] = hostile[index]
    await ask(workerData.address, workerData.token)
    parentPort.postMessage('done')
  })
  parentPort.postMessage('ready')
}

if (workerData?.role === 'reader') {
  let count = 0
  let isReading = false
  const read = async (question) => {
    let longest = 0
    while (isReading) {
      const start = performance.now()
      await (await fetch(workerData.address + question(count++))).arrayBuffer()
      longest = Math.max(longest, performance.now() - start)
      await wait(100)
    }
    return round(longest)
  }
  parentPort.on('message', async (message) => {
    isReading = message === 'begin'
    if (!isReading) return
    const kinds = Object.entries(questions).map(async ([name, question]) => [name, await read(question)])
    parentPort.postMessage(Object.fromEntries(await Promise.all(kinds)))
  })
  parentPort.postMessage('ready')
}
