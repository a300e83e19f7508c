import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openApplication, phone, runInPage } from './openPage'
import simulateFailure, { failures } from './simulateFailure'

const config = JSON.parse(readFileSync(new URL('../app/configs/city.json', import.meta.url), 'utf8'))
// At the start, a phone's header only opens tools that it has room for.
Object.assign(
  config.widgetPool.widgets.find(({ id }: { id: string }) => id === 'directions'),
  { openAtStart: true, index: -1 },
)

const boxes = (page: Page) => page.getByPlaceholder('Find address or place')
const steps = (page: Page) => page.locator('.corvaneRoute')
const values = (page: Page) =>
  boxes(page).evaluateAll((all) => all.map((box) => (box as HTMLInputElement).value))

async function enterStops(page: Page): Promise<void> {
  await boxes(page).nth(0).fill('122 O Street, Lincoln')
  await boxes(page).nth(1).fill('2600 Q Street, Lincoln')
  await page.getByRole('button', { name: 'Get directions' }).click()
}

test.each([
  ['desktop', {}],
  ['phone', phone],
] as const)('two typed addresses return a route, on the map and in words, on a %s', async (_, options) => {
  const { page, errors } = await openApplication('', { config, ...options })
  await enterStops(page)
  await steps(page).last().getByText('2600 Q Street').waitFor()
  const route = 'return (await _directions()).displayedRouteGraphics.length'
  await runInPage(page, findControl)
  expect(await runInPage<number>(page, route)).toBeGreaterThan(2)
  await page.getByRole('combobox').filter({ hasText: 'Walking Time' }).first().waitFor()
  expect(errors).toEqual([])
})

/** Finds the directions control the way other widgets do. */
const findControl = `
  const { default: WidgetManager } = await import('kesto/WidgetManager')
  globalThis._manager = WidgetManager.getInstance()
  globalThis._widget = _manager.getWidgetsByName('Directions')[0]
  globalThis._directions = () => _widget.getDirectionsControl()`

test("clicks on the map add stops while the widget is shown, and open pop-ups while it isn't", async () => {
  const { page, errors } = await openApplication('', { config })
  const clicks = () =>
    runInPage(
      page,
      `const { activeDirectionsWidget, showInfoWindowOnClick } = _viewerMap
      return { addStops: !!activeDirectionsWidget?.mapClickActive, openPopups: showInfoWindowOnClick }`,
    )
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click()
  await boxes(page).first().waitFor()
  await runInPage(page, findControl)
  await page.mouse.click(500, 300)
  await expect.poll(async () => (await values(page))[0]).toMatch(/Lincoln/)
  const close = async () => {
    await press('Close')
    await boxes(page).first().waitFor({ state: 'hidden' })
  }
  const changes: [() => Promise<unknown>, isShown: boolean][] = [
    [close, false],
    [() => press('Directions'), true],
    [() => press('Zoom in'), true],
    [() => press('Layer List'), false],
    [() => press('Directions'), true],
    [() => runInPage(page, '_manager.minimizeWidget(_widget)'), false],
    [() => runInPage(page, '_manager.normalizeWidget(_widget)'), true],
    // If the user turns off adding stops by clicking the map, it stays off.
    [() => press('Add stops by clicking the map'), false],
    [close, false],
    [() => press('Directions'), false],
  ]
  for (const [change, isShown] of changes) {
    await change()
    await expect.poll(clicks, { message: `${change}` }).toEqual({ addStops: isShown, openPopups: !isShown })
  }
  await boxes(page).first().click()
  expect(await clicks()).toEqual({ addStops: false, openPopups: true })
  expect(errors).toEqual([])
})

test('the widget reports every kind of failure of the address search, and works in the end', async () => {
  const urlPattern = /World\/GeocodeServer\?/
  const { page } = await openApplication('', { config, failingRequests: [urlPattern, failures[0]!] })
  const retryButton = page.getByRole('button', { name: 'Try again' })
  const notice = page.getByText("The address search service can't be reached.")
  await notice.waitFor()
  await runInPage(page, findControl)
  await page.clock.install()
  // A service without a description may still find addresses.
  for (const failure of failures.filter((name) => name !== 'empty')) {
    const stopFailure = await simulateFailure(page, urlPattern, failure)
    // Code that waits for the control gets the error, too.
    const errorMessage = runInPage(page, "return _directions().then(() => '', ({ message }) => message)")
    if (failure === 'silence') await page.clock.fastForward(11_000)
    expect(await errorMessage).toContain('address search service')
    await notice.waitFor()
    await stopFailure()
  }
  await page.unrouteAll()
  await retryButton.click()
  await boxes(page).first().waitFor()
})

test('the widget reports that the route service fails, and keeps the stops', async () => {
  const { page } = await openApplication('', { config, failingRequests: [/NAServer/, 'error'] })
  const notice = page.getByText("The route service can't be reached.")
  await notice.waitFor()
  await enterStops(page)
  await expect
    .poll(() => values(page))
    .toEqual([/^122 O/, /^2600 Q/].map((name) => expect.stringMatching(name)))
  await notice.waitFor()
  await page.unrouteAll()
  await page.getByRole('button', { name: 'Try again' }).click()
  await steps(page).last().getByText('2600 Q Street').waitFor()
})
