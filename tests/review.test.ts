import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import {
  dropAndReopen,
  hasUnloadGuard,
  openApplication,
  phone,
  reusePage,
  runInPage,
  stopDrawing,
} from './openPage'
import simulateFailure, { failures } from './simulateFailure'

const dashboard = `${inject('services')}/server/rest/services/DataReview/MapServer/exts/Vettra/Dashboard`

/** The number of reports for each value of a field. With `reportedBy`, counts only that person's reports. */
async function readCounts(field: string, reportedBy?: string): Promise<Record<string, number>> {
  const personFilter = { singleAttributeFilter: [{ fieldName: 'reviewtechnician', fieldValue: reportedBy }] }
  const filtersArray = JSON.stringify({ filtersArray: reportedBy ? [personFilter] : [] })
  const query = new URLSearchParams({ filtersArray })
  const response = await fetch(`${dashboard}/reviewerResultsBy/${field}/filter?${query}`)
  const { dashboardResults } = (await response.json()) as {
    dashboardResults: { fieldValue: string; count: number }[]
  }
  return Object.fromEntries(dashboardResults.map(({ fieldValue, count }) => [fieldValue, count]))
}

const config = JSON.parse(readFileSync(new URL('../app/configs/review.json', import.meta.url), 'utf8'))
// Each page begins with the same part of the map.
config.keepAppState = false
const openNext = reusePage()

/** With options, opens a separate page. */
const openReview = async (options?: object) => {
  const configQuery = '?config=configs/review.json'
  const opening = options ? openApplication(configQuery, options) : openNext(config)
  const opened = await opening
  await waitForHydrants(opened.page)
  return opened
}

async function waitForHydrants(page: Page): Promise<void> {
  await stopDrawing(page)
  await page.getByText('Select a layer').first().waitFor()
  await runInPage(
    page,
    "while (!_viewerMap.getLayer('hydrants')) await new Promise((resolve) => setTimeout(resolve, 50))",
  )
}

const form = (page: Page) => page.locator('.vqs-info-window-form')

/** Other tests also report errors, so count only those under this name. */
const reporter = `Ann ${Math.random()}`
const countHydrantReports = async () => (await readCounts('featureobjectclass', reporter))['Hydrants'] ?? 0

/** The position of the hydrant that is closest to the center of the visible map. */
const findHydrant = (page: Page) =>
  runInPage<[number, number]>(
    page,
    `const map = _viewerMap
    const { features } = await (await fetch('/server/rest/services/Hydrants/MapServer/0/query?where=1=1&outSR=102100&f=json')).json()
    const { left, top, width, height } = map.visibleBox
    const center = [left + width / 2, top + height / 2]
    const points = features.map(({ geometry: { x, y } }) => {
      const at = map.toScreen({ x, y, spatialReference: map.spatialReference }, true)
      return [at.x, at.y]
    })
    const distance = ([x, y]) => Math.hypot(x - center[0], y - center[1])
    const [x, y] = points.sort((a, b) => distance(a) - distance(b))[0]
    const box = map.root.getBoundingClientRect()
    return [x + box.left, y + box.top]`,
  )

async function fillForm(page: Page, notes: string) {
  await form(page).getByLabel('Notes').fill(notes)
  await form(page).getByLabel('Reported By').fill(reporter)
}

const confirmReceipt = async (page: Page) => {
  await page.getByText('Report received').waitFor()
  await page.getByRole('button', { name: 'OK', exact: true }).click()
}

test.each([
  ['on a desktop', undefined],
  ['on a phone', phone],
])(
  '%s, a user can report a hydrant, a location, and a line, and all of them are counted',
  async (_, options) => {
    const { page, errors } = await openReview(options)
    const before = await countHydrantReports()
    const layers = () => page.getByLabel('Select a layer').filter({ visible: true })
    await layers().selectOption('Hydrants')
    const [x, y] = await findHydrant(page)
    await page.mouse.click(x, y)
    await form(page).waitFor()
    await expect.poll(() => page.getByText('Report an Error').filter({ visible: true }).count()).toBe(0)
    // Without a name, nothing is sent.
    await form(page).getByRole('button', { name: 'Report' }).click()
    await expect.poll(() => form(page).getByLabel('Reported By').getAttribute('aria-invalid')).toBe('true')
    await fillForm(page, 'Leans <b>over</b>')
    await form(page).getByRole('button', { name: 'Report' }).click()
    await confirmReceipt(page)

    await page.getByRole('tab', { name: 'Draw' }).click()
    await layers().selectOption('Hydrants')
    for (const [tool, ...offsets] of [
      ['Point', [0, 40]],
      ['Line', [0, 40], [60, 60]],
    ] as [string, ...number[][]][]) {
      await page.getByRole('button', { name: tool, exact: true }).click()
      await page.mouse.move(x + offsets[0]![0]!, y + offsets[0]![1]!)
      await page.mouse.down()
      for (const [right, down] of offsets) await page.mouse.move(x + right!, y + down!, { steps: 3 })
      await page.mouse.up()
      await fillForm(page, tool)
      await form(page).getByRole('button', { name: 'Report' }).click()
      await confirmReceipt(page)
    }
    expect(await countHydrantReports()).toBe(before + 3)
    expect(await runInPage(page, 'return _viewerMap.graphics.graphics.length')).toBe(0)
    expect(errors).toEqual([])
  },
)

const panel = (page: Page) => page.getByText('Report an Error').filter({ visible: true })

/** Selects a hydrant, and waits until the panel has made room for the form. */
async function selectHydrant(page: Page) {
  await page.getByLabel('Select a layer').first().selectOption('Hydrants')
  await page.mouse.click(...(await findHydrant(page)))
  await form(page).waitFor()
  await expect.poll(() => panel(page).count()).toBe(0)
}

test('if the user closes the form before drawing, clicks on the map still open pop-ups', async () => {
  const { page } = await openReview()
  await selectHydrant(page)
  await page.getByRole('button', { name: 'Report an Error', exact: true }).click()
  await page.getByRole('tab', { name: 'Draw' }).click()
  await page.locator('.corvanePopup').getByRole('button', { name: 'Close' }).click()
  await expect.poll(() => form(page).count()).toBe(0)
  expect(await runInPage(page, 'return _viewerMap.showInfoWindowOnClick')).toBe(true)
})

test('removing the widget also removes its form, and no empty panel comes back', async () => {
  const { page, errors } = await openReview()
  await selectHydrant(page)
  await runInPage(
    page,
    `const widgets = (await import('kesto/WidgetManager')).default.getInstance()
    widgets.destroyWidget(widgets.getWidgetById('report'))`,
  )
  await page.waitForTimeout(500)
  expect([await form(page).count(), await panel(page).count()]).toEqual([0, 0])
  expect(await runInPage(page, 'return _viewerMap.showInfoWindowOnClick')).toBe(true)
  expect(errors).toEqual([])
})

test("a report that can't be sent stays in the form, whatever the failure", async () => {
  const { page } = await openReview()
  await page.getByLabel('Select a layer').first().selectOption('Hydrants')
  await page.mouse.click(...(await findHydrant(page)))
  await fillForm(page, 'Is gone')
  const before = await countHydrantReports()
  // If the response is cut off, the service already has the report. The page checks this before it tries again.
  for (const failure of failures.filter((name) => name !== 'silence')) {
    const stopFailure = await simulateFailure(page, /writeFeatureAsResult/, failure)
    await form(page).getByRole('button', { name: 'Report' }).click()
    const alert = page.getByRole('alertdialog')
    await alert.getByRole('button', { name: 'OK' }).click()
    await alert.waitFor({ state: 'detached' })
    expect(await form(page).getByLabel('Notes').inputValue(), failure).toBe('Is gone')
    await stopFailure()
  }
  await form(page).getByRole('button', { name: 'Report' }).click()
  await confirmReceipt(page)
  expect(await countHydrantReports()).toBe(before + 1)
})

test('a report that was closed by mistake is offered again, but not sent by itself', async () => {
  const { page } = await openReview()
  await selectHydrant(page)
  const before = await countHydrantReports()
  await fillForm(page, 'Is hidden')
  await form(page).getByLabel('Notes').press('Escape')
  const retryButton = page.getByRole('button', { name: 'Try again' })
  await retryButton.waitFor()
  await runInPage(page, "dispatchEvent(new Event('online'))")
  await page.waitForTimeout(500)
  expect([await retryButton.count(), await countHydrantReports()]).toEqual([1, before])
  await retryButton.click()
  await expect.poll(countHydrantReports).toBe(before + 1)
  await expect.poll(() => retryButton.count()).toBe(0)
})

test("selecting another feature doesn't discard what the user types, and only one tool is open beside the map", async () => {
  const { page } = await openReview()
  const tool = (name: string) => page.getByRole('button', { name, exact: true })
  const pressed = (name: string) => tool(name).getAttribute('aria-pressed')
  const notes = () => form(page).getByLabel('Notes')
  await page.getByLabel('Select a layer').first().selectOption('Hydrants')
  await page.mouse.click(...(await findHydrant(page)))
  await fillForm(page, 'First')
  // While the panel is still closing, a click would only speed that up.
  await expect.poll(() => pressed('Report an Error')).toBe('false')
  await tool('Report an Error').click()
  await page.getByText('Click on a feature').waitFor()
  await page.mouse.click(...(await findHydrant(page)))
  await page.getByText('Click on a feature').waitFor({ state: 'hidden' })
  expect(await notes().inputValue()).toBe('First')
  await form(page).getByRole('button', { name: 'Report' }).click()
  await confirmReceipt(page)
  expect(await notes().inputValue()).toBe('')
  await fillForm(page, 'Second')
  await open(page, 'Reviewer Dashboard')
  await form(page).getByRole('button', { name: 'Report' }).click()
  await confirmReceipt(page)
  await page.getByRole('heading', { name: 'Results by' }).waitFor({ state: 'hidden' })
  expect([await pressed('Report an Error'), await pressed('Reviewer Dashboard')]).toEqual(['true', 'false'])
  // Keyboard users continue on the map.
  expect(await runInPage(page, 'return document.activeElement === _viewerMap.surface')).toBe(true)
})

test('a report that is being typed or sent survives other tools, and the browser asks before it leaves the page', async () => {
  const { page } = await openReview()
  await selectHydrant(page)
  expect(await hasUnloadGuard(page)).toBe(false)
  await fillForm(page, 'Leans over')
  expect(await hasUnloadGuard(page)).toBe(true)
  // Another tool opens its own form.
  await page.getByRole('button', { name: 'Update Reports', exact: true }).click()
  await page.getByRole('row', { name: 'Reported Points' }).waitFor()
  await page.getByRole('button', { name: 'Extent' }).filter({ visible: true }).click()
  await page.mouse.move(60, 100)
  await page.mouse.down()
  await page.mouse.move(900, 780, { steps: 4 })
  await page.mouse.up()
  await page.getByText(/^\d+ selected/).waitFor()
  await page
    .locator('.corvanePopup', { hasText: /Edit \d+/ })
    .getByRole('button', { name: 'Close' })
    .click()
  expect(await form(page).getByLabel('Notes').inputValue()).toBe('Leans over')
  let release = () => {}
  const released = new Promise<void>((resolve) => (release = resolve))
  await page.route(/writeFeatureAsResult/, (route) => released.then(() => route.continue()))
  await form(page).getByRole('button', { name: 'Report' }).click()
  await form(page).waitFor({ state: 'detached' })
  expect(await hasUnloadGuard(page)).toBe(true)
  release()
  await confirmReceipt(page)
  expect(await hasUnloadGuard(page)).toBe(false)
})

test('a report from a dropped page is sent by the next one, but not again if it had already arrived', async () => {
  const countReports = async (fieldValue: string) => {
    const filtersArray = [{ singleAttributeFilter: [{ fieldName: 'notes', fieldValue }] }]
    const query = new URLSearchParams({ f: 'json', filtersArray: JSON.stringify({ filtersArray }) })
    const response = await fetch(`${dashboard}/reviewerResultsBy/SESSIONID/filter?${query}`)
    return ((await response.json()) as { dashboardResults: { count: number }[] }).dashboardResults[0]?.count
  }
  const tryToReport = async (page: Page, notes: string) => {
    await selectHydrant(page)
    await fillForm(page, notes)
    await form(page).getByRole('button', { name: 'Report' }).click()
    await page.getByRole('alertdialog').getByText('can’t be reached').waitFor()
  }
  // These texts are unique to each run.
  const [arrives, fails] = [`It arrives ${Math.random()}`, `It does not ${Math.random()}`]
  const { page } = await openReview({})
  await page.route('**/writeFeatureAsResult', async (route) => {
    await route.fetch()
    await route.abort()
  })
  await tryToReport(page, arrives)
  expect(await countReports(arrives)).toBe(1)
  const next = await dropAndReopen(page)
  await next.route('**/writeFeatureAsResult', (route) => route.abort())
  await waitForHydrants(next)
  await tryToReport(next, fails)
  expect(await countReports(fails)).toBeUndefined()
  await dropAndReopen(next)
  await expect.poll(() => countReports(fails)).toBe(1)
  expect(await countReports(arrives)).toBe(1)
})

test('the dashboard says if reports are missing from the map', async () => {
  const { page } = await openReview()
  const stopFailure = await simulateFailure(page, /DataReview\/MapServer\/\d\/query/, 'error')
  await open(page, 'Reviewer Dashboard')
  const notice = page.getByText('Some results can')
  await notice.waitFor()
  await stopFailure()
  await runInPage(page, 'await _viewerMap.panBy(0.2, 0)')
  await notice.waitFor({ state: 'hidden' })
})

const open = async (page: Page, name: string) => {
  await page.getByRole('button', { name, exact: true }).click()
  await page.getByRole('heading', { name: 'Results by' }).waitFor()
}

/** The chart's data, as screen readers get it. */
const readChart = (page: Page) =>
  page
    .locator('.kesto-chart table tr')
    .evaluateAll((rows) =>
      Object.fromEntries(
        (rows as HTMLTableRowElement[])
          .slice(1)
          .map(({ cells: [name, count] }) => [
            name!.textContent!,
            Number(count!.textContent!.replace(',', '')),
          ]),
      ),
    )

const sumOf = (counts: Record<string, number>) => Object.values(counts).reduce((sum, count) => sum + count, 0)

test('the dashboard counts by field, session, and area, in the colors of the map', async () => {
  const { page, errors } = await openReview()
  /** Other tests may add reports, so the count is between the one before and the one after. */
  const expectCounts = async (field: string, before: Record<string, number>) => {
    const [shown, after] = [sumOf(await readChart(page)), sumOf(await readCounts(field))]
    expect([shown >= sumOf(before), shown <= after], field).toEqual([true, true])
  }
  const bySeverity = await readCounts('severity')
  await open(page, 'Reviewer Dashboard')
  await expect.poll(async () => Object.keys(await readChart(page))).toEqual(Object.keys(bySeverity))
  await expectCounts('severity', bySeverity)
  const openSettings = () => page.getByRole('tab', { name: 'Settings' }).click()
  await openSettings()
  const byLayer = await readCounts('featureobjectclass')
  await page.getByLabel('Layer', { exact: true }).check()
  await page.getByRole('heading', { name: 'Results by: Layer' }).waitFor()
  await expect.poll(async () => Object.keys(await readChart(page))).toHaveLength(6)
  await expectCounts('featureobjectclass', byLayer)
  // The other layers are on a second page, and going back is immediate.
  const first = await readChart(page)
  await page.locator('.legend button').click()
  await expect.poll(async () => Object.keys(await readChart(page))).toHaveLength(1)
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  expect(await readChart(page)).toEqual(first)
  const colors = await page
    .locator('.legend li')
    .evaluateAll((lines) =>
      Object.fromEntries(
        lines.map((line) => [
          line.firstElementChild!.textContent,
          (line as HTMLElement).style.getPropertyValue('--color').toLowerCase(),
        ]),
      ),
    )
  const onMap = await runInPage<[string, string][]>(
    page,
    `return _viewerMap.getLayer('reviewerPointLayer').renderer.infos.map(({ value, symbol }) => [value, symbol.color.toHex()])`,
  )
  for (const [value, color] of onMap)
    if (colors[value]) expect(color.toLowerCase(), value).toBe(colors[value])

  await openSettings()
  await page.getByLabel('Filter results by Reviewer Session').selectOption('Session 3 : Automatic Checks')
  await expect.poll(async () => Object.keys(await readChart(page))).toEqual(['Parcels', 'Streets'])
  const definition = () =>
    runInPage(page, "return _viewerMap.getLayer('reviewerLineLayer').getDefinitionExpression()")
  expect(await definition()).toContain('3')
  const sessionCount = sumOf(await readChart(page))

  // Count only the reports in view, and then only those in a drawn area.
  await openSettings()
  await page.getByRole('button', { name: 'Show results only in current map extent' }).click()
  const countVisible = async () => sumOf(await readChart(page))
  await expect.poll(countVisible).toBeLessThan(sessionCount)
  await runInPage(page, 'await _viewerMap.setLevel(_viewerMap.getLevel() - 4)')
  await expect.poll(countVisible).toBe(sessionCount)
  await openSettings()
  await page.getByRole('button', { name: 'Draw a result selection area on the map' }).click()
  for (const [x, y] of [
    [520, 300],
    [640, 300],
    [640, 420],
  ] as const) {
    await page.mouse.click(x, y)
    await page.waitForTimeout(400)
  }
  await page.mouse.dblclick(520, 420)
  await expect.poll(countVisible).toBeLessThan(sessionCount)

  await page.getByRole('button', { name: 'Reviewer Dashboard', exact: true }).click()
  await expect
    .poll(() =>
      runInPage(page, "return _viewerMap.graphicsLayerIds.filter((id) => id.startsWith('reviewer')).length"),
    )
    .toBe(0)
  expect(await runInPage(page, 'return _viewerMap.showInfoWindowOnClick')).toBe(true)
  expect(errors).toEqual([])
})
