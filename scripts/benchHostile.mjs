import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { parentPort, Worker, workerData } from 'node:worker_threads'
import { root } from './execute.mjs'
import startServices from './services.mjs'
import { round } from './statistics.mjs'

const servicesPath = '/server/rest/services'
/** What an ordinary client requests every 100 ms. */
const requests = {
  'a file': () => '/config.json',
  'a tile': (count) => `${servicesPath}/Light/MapServer/tile/6/${20 + (count % 8)}/${12 + (count % 11)}`,
  'a record': (count) => `${servicesPath}/World/MapServer/0/query?f=json&objectIds=${count + 1}`,
}

/**
 * Measures how long others wait while a client sends requests that are designed to hold them up. `filter` selects
 * requests by name.
 */
export default async function benchHostile(filter = '') {
  const application = join(root, 'app')
  const services = await startServices(0, { folder: null, application, onProgress: () => {} })
  try {
    const { url, accounts } = services
    const { default: hostileRequests, post } = await import('../services/hostile.fixture.ts')
    const { token } = await post('/portal/sharing/rest/generateToken', accounts.publisher)(url)
    // Use separate threads: writing such requests takes a while, too, and mustn't count as waiting.
    const [attacker, reader] = ['attacker', 'reader'].map(
      (role) => new Worker(new URL(import.meta.url), { workerData: { role, url, token } }),
    )
    await Promise.all([once(attacker, 'message'), once(reader, 'message')])
    const measure = async (action) => {
      reader.postMessage('begin')
      await action()
      reader.postMessage('end')
      return (await once(reader, 'message'))[0]
    }
    // Warm up first, because threads only start when they are needed.
    await measure(() => wait(5000))
    const table = {}
    for (const [index, [name]] of hostileRequests.entries()) {
      if (!name.includes(filter)) continue
      // The machine may be busy with other work, so measure the waits without the requests, too.
      const baseline = await measure(() => wait(1000))
      const waits = await measure(() => {
        attacker.postMessage(index)
        return once(attacker, 'message')
      })
      table[name] = {
        ...waits,
        'without the requests': Math.max(...Object.values(baseline)),
        target: 'at most 1000',
      }
    }
    await Promise.all([attacker.terminate(), reader.terminate()])
    console.log('Longest waits (ms) while a client sends')
    console.table(table)
  } finally {
    await services.close()
  }
}

if (workerData?.role === 'attacker') {
  const { register } = await import('tsx/esm/api')
  register()
  const { default: hostileRequests } = await import('../services/hostile.fixture.ts')
  parentPort.on('message', async (index) => {
    const [, sendRequest] = hostileRequests[index]
    await sendRequest(workerData.url, workerData.token)
    parentPort.postMessage('done')
  })
  parentPort.postMessage('ready')
}

if (workerData?.role === 'reader') {
  let count = 0
  let isReading = false
  const read = async (createPath) => {
    let longest = 0
    while (isReading) {
      const start = performance.now()
      await (await fetch(workerData.url + createPath(count++))).arrayBuffer()
      longest = Math.max(longest, performance.now() - start)
      await wait(100)
    }
    return round(longest)
  }
  parentPort.on('message', async (message) => {
    isReading = message === 'begin'
    if (!isReading) return
    const results = Object.entries(requests).map(async ([name, createPath]) => [name, await read(createPath)])
    parentPort.postMessage(Object.fromEntries(await Promise.all(results)))
  })
  parentPort.postMessage('ready')
}
