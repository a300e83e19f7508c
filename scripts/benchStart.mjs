import { readFileSync, writeFileSync } from 'node:fs'
import { median, round } from './statistics.mjs'

const addedTools = 45
/** The first view is complete if no further tile has loaded for this many milliseconds. */
const quietTime = 1000
const tilePattern = /\/MapServer\/tile\//

const devices = {
  office: { viewport: { width: 1280, height: 800 } },
  phone: { viewport: { width: 390, height: 780 }, isMobile: true, hasTouch: true },
}

/** Adds a configuration with many tools in its pool to the built application, and returns its path. */
export function addManyTools(application) {
  const read = (path) => JSON.parse(readFileSync(`${application}/${path}`, 'utf8'))
  const write = (path, content) => writeFileSync(`${application}/${path}`, JSON.stringify(content))
  const config = read('config.json')
  const manifests = read('widgets/widgets-manifest.json')
  for (let index = 1; index <= addedTools; index++) {
    const uri = `widgets/Tool${index}/Widget`
    manifests[uri] = { ...manifests['widgets/About/Widget'], name: `Tool${index}` }
    config.widgetPool.widgets.push({ uri, icon: 'widgets/About/images/icon.png' })
  }
  write('widgets/widgets-manifest.json', manifests)
  write('configs/many.json', config)
  return 'configs/many.json'
}

/** Measures what loads before a page's first tile, based on the browser's own timing. */
export async function measureStart(browser, url, device) {
  const context = await browser.newContext(devices[device])
  const page = await context.newPage()
  if (device === 'phone') await slowDown(await context.newCDPSession(page))
  // Don't run any code in the page until its map is complete.
  let lastTileAt = 0
  page.on('requestfinished', (request) => {
    if (tilePattern.test(request.url())) lastTileAt = performance.now()
  })
  const deadline = performance.now() + 60_000
  await page.goto(url, { waitUntil: 'commit' })
  while (!lastTileAt || performance.now() - lastTileAt < quietTime) {
    if (performance.now() > deadline) throw new Error(`${url} didn't show a map within a minute.`)
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  const entries = await page.evaluate(() =>
    performance.getEntriesByType('resource').map(({ name, startTime, responseEnd, encodedBodySize }) => ({
      name,
      startTime,
      responseEnd,
      encodedBodySize,
    })),
  )
  await context.close()
  const tiles = entries.filter(({ name }) => tilePattern.test(name))
  const tilesRequestedAt = Math.min(...tiles.map(({ startTime }) => startTime))
  const earlier = entries.filter(({ startTime }) => startTime < tilesRequestedAt)
  const scripts = earlier.filter(({ name }) => /\.js$/.test(name))
  return {
    time: Math.min(...tiles.map(({ responseEnd }) => responseEnd)),
    requests: earlier.length,
    size: scripts.reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0) / 1000,
  }
}

/** When the tools in the header and the search appear. */
export async function measureTools(browser, url, device) {
  const context = await browser.newContext(devices[device])
  const page = await context.newPage()
  if (device === 'phone') await slowDown(await context.newCDPSession(page))
  await page.addInitScript(() => {
    const selectors = { tools: 'button.icon-node', search: '.corvaneSearch input' }
    const times = {}
    window.toolTimes = new Promise((resolve) => {
      const checkTools = () => {
        for (const [name, selector] of Object.entries(selectors))
          if (!times[name] && document.querySelector(selector)) times[name] = performance.now()
        if (times.tools && times.search) resolve(times)
        else requestAnimationFrame(checkTools)
      }
      requestAnimationFrame(checkTools)
    })
  })
  await page.goto(url, { waitUntil: 'commit' })
  const times = await page.evaluate(() => window.toolTimes)
  await context.close()
  return times
}

/** Simulates a phone on a mobile network: 100 ms latency, 9 Mbit/s, and a quarter of the processor's speed. */
async function slowDown(session) {
  const throughput = 9_000_000 / 8
  await session.send('Network.enable')
  await session.send('Network.emulateNetworkConditions', {
    offline: false,
    latency: 100,
    downloadThroughput: throughput,
    uploadThroughput: throughput,
  })
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 })
}

export function printStarts(results) {
  const rows = {
    time: ['first tile (ms)', 'at most 1.5 times'],
    tools: ['tools (ms)'],
    search: ['search (ms)'],
    requests: ['requests before the first tile', 'at most 20'],
    size: ['compressed scripts before the first tile (kB)', 'at most 300'],
  }
  const table = Object.entries(results).flatMap(([device, pages]) =>
    Object.entries(rows).map(([name, [title, target]]) => {
      const [ours, many, bare] = ['ours', 'many', 'bare'].map((variant) =>
        name in pages[variant][0] ? median(pages[variant].map((run) => run[name])) : undefined,
      )
      const figures = { ours: round(ours), [`with ${addedTools} more tools`]: round(many) }
      return [
        `${device}: ${title}`,
        bare === undefined ? figures : { ...figures, bare: round(bare), ratio: round(ours / bare), target },
      ]
    }),
  )
  console.table(Object.fromEntries(table))
}
