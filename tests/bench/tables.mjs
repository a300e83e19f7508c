import { median } from '../../scripts/statistics.mjs'

const citiesUrl = '/server/rest/services/World/MapServer/0/query'

/**
 * Measures the table of the world's cities in the application, in milliseconds: from the click to the first rows; how
 * long rows stay blank when scrolling from top to bottom, compared with the time that the service needs for as many;
 * and from a click that selects 1,000 rows until they are marked on the map.
 */
export default async function measureTables(browser, url) {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, bypassCSP: true })
  await page.goto(url)
  await page.waitForFunction(() => window._viewerMap?.loaded, null, { timeout: 60_000 })
  await page.click('.kesto-widget-attributetable-bar')
  await page.waitForSelector('.table-tabs .cell')
  // Users look at the map for a while before they open a table.
  await page.waitForTimeout(2000)
  await page.evaluate(() => {
    const shown = (selector) => document.querySelectorAll(`.table-tabs .panel:not([hidden]) ${selector}`)
    window.bench = {
      shown,
      async time(act, isDone) {
        const start = performance.now()
        act()
        while (!isDone()) {
          if (performance.now() - start > 20_000)
            throw new Error(`The table never reached this state: ${isDone}`)
          await new Promise(requestAnimationFrame)
        }
        return Math.round(performance.now() - start)
      },
    }
  })
  const results = await page.evaluate(async (service) => {
    const { shown, time } = window.bench
    const tab = [...document.querySelectorAll('.table-tabs [role="tab"]')].find(
      ({ textContent }) => textContent === 'Cities',
    )
    const firstRows = await time(
      () => tab.click(),
      () => shown('.cell').length,
    )
    const [scroller] = shown('.scroller')
    const viewport = scroller.getBoundingClientRect()
    const isInView = (row) => {
      const { top, bottom } = row.getBoundingClientRect()
      return bottom > viewport.top && top < viewport.bottom
    }
    const isFilled = (row) => row.childElementCount > 0
    const [blankTimes, responseTimes] = [[], []]
    const steps = 40
    for (let step = 1; step <= steps; step++) {
      const offset = Math.floor((135_000 * step) / steps) - 100
      const query = `f=json&where=1%3D1&outFields=*&resultOffset=${offset}&resultRecordCount=100`
      const start = performance.now()
      await (await fetch(`${service}?${query}`)).json()
      responseTimes.push(Math.round(performance.now() - start))
      const scroll = () => {
        scroller.scrollTop = ((scroller.scrollHeight - scroller.clientHeight) * step) / steps
        scroller.dispatchEvent(new Event('scroll'))
      }
      blankTimes.push(await time(scroll, () => [...shown('.body .row')].filter(isInView).every(isFilled)))
    }
    return { firstRows, blankTimes, responseTimes }
  }, citiesUrl)

  // Click on the first row, and Shift-click on the thousandth.
  const scrollTo = (top) => page.evaluate((to) => (window.bench.shown('.scroller')[0].scrollTop = to), top)
  const row = (index) =>
    page.locator(`.panel:not([hidden]) .body [aria-rowindex="${index + 2}"] .cell`).first()
  await scrollTo(0)
  await row(1).click()
  await scrollTo(997 * 30)
  await row(1000).waitFor()
  const marked = await page.evaluate(async () => {
    const { shown, time } = window.bench
    const map = window._viewerMap
    const countGraphics = () => map.graphicsLayerIds.map((id) => map.getLayer(id).graphics?.length)
    const thousandth = shown('.body [aria-rowindex="1002"] .cell')[0]
    const click = () => thousandth.dispatchEvent(new MouseEvent('click', { bubbles: true, shiftKey: true }))
    return time(click, () => countGraphics().includes(1000))
  })
  await page.close()
  const { firstRows, blankTimes, responseTimes } = results
  return {
    'first rows': { ms: firstRows, target: 1000 },
    'blank rows, longest': { ms: Math.max(...blankTimes), target: Math.max(...responseTimes) },
    'blank rows, median': { ms: median(blankTimes), target: median(responseTimes) },
    '1,000 rows and features marked': { ms: marked, target: 200 },
  }
}
