import cluster from 'node:cluster'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import measureLive from '../tests/bench/live.mjs'
import measureMoves from '../tests/bench/moves.mjs'
import measureRoutes from '../tests/bench/routes.mjs'
import measureSuggestions from '../tests/bench/suggestions.mjs'
import measureTables from '../tests/bench/tables.mjs'
import benchHostile from './benchHostile.mjs'
import benchReaders from './benchReaders.mjs'
import { addManyTools, measureStart, measureTools, printStarts } from './benchStart.mjs'
import { findBrowser } from './browser.mjs'
import { root } from './execute.mjs'
import install from './install.mjs'
import installBrowser from './installBrowser.mjs'
import startServices from './services.mjs'
import { median, round } from './statistics.mjs'

const runs = 5
const panTime = 3000
/** Where most of the features are visible: longitude, latitude, level. */
const views = { points: '10,30,3', polygons: '-95,15,4' }

/**
 * Compares the application's map with a bare page that uses the same engine and services, and measures how many users
 * the services can handle. `npm run bench readers` measures only the latter, and `npm run bench hostile` how much a
 * client can hold up others.
 */
export default async function bench([part, filter]) {
  // All processes except the first one only serve readers.
  if (cluster.isWorker) return benchReaders()
  await install()
  if (part === 'readers') return benchReaders()
  if (part === 'hostile') return benchHostile(filter)
  await installBrowser()
  const application = mkdtempSync(join(tmpdir(), 'bench-'))
  await build(application)
  const manyToolsConfig = addManyTools(application)
  const services = await startServices(0, { folder: join(root, 'node_modules/.cache/bench'), application })
  const { chromium } = await import('playwright-core')
  const browser = await chromium.launch({ executablePath: findBrowser() })
  try {
    const startView = await findStartView(browser, `${services.url}/`)
    const benchUrl = `${services.url}/bench`
    const starts = {
      ours: `${services.url}/`,
      many: `${services.url}/?config=${manyToolsConfig}`,
      bare: `${benchUrl}/bare.html?at=${startView}`,
    }
    const pages = { ours: `${benchUrl}/ours.html`, bare: `${benchUrl}/bare.html` }
    const startResults = { office: {}, phone: {} }
    const results = { ours: {}, bare: {} }
    const addResult = (variant, name, value) => (results[variant][name] ??= []).push(value)
    // Take turns, so that whatever else the machine does affects all pages equally.
    for (let run = 0; run < runs; run++) {
      console.log(`Run ${run + 1} of ${runs}`)
      for (const device of Object.keys(startResults)) {
        for (const [variant, url] of Object.entries(starts))
          (startResults[device][variant] ??= []).push({
            ...(await measureStart(browser, url, device)),
            // The bare page has no tools and no search.
            ...(variant !== 'bare' && (await measureTools(browser, url, device))),
          })
      }
      for (const [variant, url] of Object.entries(pages)) {
        for (const kind of ['points', 'polygons'])
          addResult(variant, kind, await measurePan(browser, `${url}?at=${views[kind]}`, kind))
        addResult(variant, 'query', await measureQuery(browser, url))
      }
    }
    console.log(`\nMedians of ${runs} runs`)
    printStarts(startResults)
    print(results)
    console.log('Panning the map over 135,000 points')
    console.table(await measureMoves(browser, `${benchUrl}/crowds.html`))
    console.log('A thousand moving cars')
    console.table(await measureLive(browser, `${benchUrl}/live.html`))
    console.log('Table of 135,000 cities')
    console.table(await measureTables(browser, `${services.url}/?itemid=world-cities`))
    printTimes('Suggestions per typed letter (ms)', await measureSuggestions(services.url), 50)
    const routes = await measureRoutes(services.url)
    printTimes('Route across the whole town (ms)', routes.across, 50)
    printTimes('Best order of twenty stops (ms)', routes.ordered, 1000)
  } finally {
    await browser.close()
    await services.close()
    rmSync(application, { recursive: true, force: true })
  }
  await benchReaders()
}

async function build(outDir) {
  const vite = await import('vite')
  const { tsImport } = await import('tsx/esm/api')
  const { default: compressedFiles } = await tsImport('../build/compressedFiles.ts', import.meta.url)
  const { default: quietEngine } = await tsImport('../tests/bench/quietEngine.ts', import.meta.url)
  const options = { logLevel: 'error' }
  await vite.build({
    ...options,
    configFile: join(root, 'vite.config.ts'),
    plugins: [quietEngine()],
    build: { outDir, emptyOutDir: true },
  })
  const pagesFolder = join(root, 'tests/bench')
  await vite.build({
    ...options,
    configFile: false,
    root: pagesFolder,
    base: './',
    plugins: [quietEngine(), compressedFiles()],
    resolve: { alias: [{ find: /^(toolkit|corvane)\//, replacement: join(root, 'app/$1/') }] },
    build: {
      outDir: join(outDir, 'bench'),
      target: 'es2022',
      rolldownOptions: {
        input: ['bare', 'ours', 'crowds', 'live'].map((name) => join(pagesFolder, `${name}.html`)),
      },
    },
  })
}

/**
 * Where the application's map opens. The bare page starts there, too, and the services have already drawn the tiles.
 */
async function findStartView(browser, url) {
  const page = await openPage(browser, url)
  await page.waitForFunction(() => window._viewerMap?.loaded, null, { timeout: 60_000 })
  await page.waitForTimeout(3000)
  const view = await page.evaluate(() => {
    const { extent } = window._viewerMap
    const center = extent.getCenter()
    return [center.getLongitude(), center.getLatitude(), window._viewerMap.getLevel()]
  })
  await page.close()
  return view.join()
}

async function openPage(browser, url) {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, bypassCSP: true })
  page.on('pageerror', (error) => console.error(`${url}: ${error.message}`))
  await page.addInitScript(() => performance.setResourceTimingBufferSize(5000))
  await page.goto(url)
  return page
}

/** Frames per second while the mouse drags the map. */
async function measurePan(browser, url, kind) {
  const page = await openPage(browser, url)
  await page.evaluate((type) => window.bench.draw(type), kind)
  await page.mouse.move(640, 400)
  await page.mouse.down()
  const frameRate = page.evaluate(
    (time) =>
      new Promise((resolve) => {
        const start = performance.now()
        let frames = 0
        const count = (now) => {
          if (now - start >= time) resolve((frames * 1000) / (now - start))
          else requestAnimationFrame(count)
          frames++
        }
        requestAnimationFrame(count)
      }),
    panTime,
  )
  let isCounting = true
  frameRate.finally(() => (isCounting = false))
  for (let step = 0; isCounting; step++) {
    await page.mouse.move(640 + 300 * Math.sin(step / 40), 400 + 200 * Math.sin(step / 25))
    await new Promise((resolve) => setTimeout(resolve, 8))
  }
  await page.mouse.up()
  await page.close()
  return frameRate
}

async function measureQuery(browser, url) {
  const page = await openPage(browser, url)
  const time = await page.evaluate(async () => {
    await window.bench.query()
    const start = performance.now()
    const count = await window.bench.query()
    if (count !== 2000) throw new Error(`The query returned ${count} records.`)
    return performance.now() - start
  })
  await page.close()
  return time
}

function printTimes(title, times, maxTime) {
  const [typical, longest] = [median(times), Math.max(...times)].map(round)
  console.table({ [title]: { median: typical, longest, target: `at most ${maxTime}` } })
}

function print(results) {
  const rows = {
    points: ['Panning over 50,000 points (frames/s)', '60'],
    polygons: ['Panning over 10,000 polygons (frames/s)', '60'],
    query: ['Query of 2,000 records (ms)', ''],
  }
  const table = Object.entries(rows).map(([name, [title, target]]) => {
    const [ours, bare] = [median(results.ours[name]), median(results.bare[name])]
    return [title, { ours: round(ours), bare: round(bare), ratio: round(ours / bare), target }]
  })
  console.table(Object.fromEntries(table))
}
