import { round } from '../../scripts/statistics.mjs'

const minutes = 2

/** Measures a map with a thousand moving cars: frames per second, the longest frame, and memory growth. */
export default async function measureLive(browser, url) {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  await page.goto(url)
  await page.waitForFunction(() => window.live?.receivedCount > 10_000, null, { timeout: 60_000 })
  const session = await page.context().newCDPSession(page)
  const heap = async () => {
    await session.send('HeapProfiler.collectGarbage')
    return (await session.send('Runtime.getHeapUsage')).usedSize / 1e6
  }
  const before = await heap()
  const results = await page.evaluate(async (time) => {
    const { live } = window
    const [start, receivedCount] = [performance.now(), live.receivedCount]
    let [last, frames, longest] = [start, 0, 0]
    while (last - start < time) {
      const now = await new Promise(requestAnimationFrame)
      longest = Math.max(longest, now - last)
      last = now
      frames++
    }
    const perSecond = (count) => (count * 1000) / (last - start)
    return { observations: perSecond(live.receivedCount - receivedCount), frames: perSecond(frames), longest }
  }, minutes * 60_000)
  const growth = (await heap()) - before
  await page.close()
  return {
    'observations per second': { measured: round(results.observations), target: 1000 },
    'frames per second': { measured: round(results.frames), target: 60 },
    'longest frame (ms)': { measured: round(results.longest), target: 50 },
    [`memory growth in ${minutes} minutes (MB)`]: { measured: round(growth), target: 0 },
  }
}
