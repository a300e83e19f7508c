import { readFileSync } from 'node:fs'
import type { FrameLocator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openApplication, phone, reusePage, runInPage } from './openPage'
import simulateFailure, { advanceToTimeout, failures } from './simulateFailure'
import town, { headerOf, mapBelowHeader } from './town'

const config = JSON.parse(readFileSync(new URL('../app/configs/city.json', import.meta.url), 'utf8'))
// Each page begins with the same part of the map.
config.keepAppState = false
const openNext = reusePage()

const buttonIn = (page: Page | FrameLocator) => (name: string) =>
  page.getByRole('button', { name, exact: true })

test('the parcels of an owner in a drawn area can be found, read, and kept as a layer', async () => {
  const { page, errors } = await openNext(config)
  const button = buttonIn(page)
  await button('Find Records').click()
  await button('Parcels by owner').click()
  await page.getByRole('textbox', { name: 'Owner' }).fill('trust')
  await page.getByRole('checkbox', { name: 'Limit results to part of the map' }).check()
  await page.getByLabel('Shape drawn on the map').check()
  await page.getByLabel('Keep results as a map layer').check()
  await button('Apply').click()
  await page.getByText('Draw a shape on the map first').waitFor()
  await button('OK').click()
  const findInArea = async (size: number) => {
    await button('Extent').click()
    await page.mouse.move(300, 200)
    await page.mouse.down()
    await page.mouse.move(300 + size, 200 + size, { steps: 4 })
    await page.mouse.up()
    await button('Apply').click()
    return Number(/\d+/.exec(await page.getByText(/^Results: /).innerText())![0])
  }
  const found = await findInArea(200)
  expect(found).toBeGreaterThan(3)
  const results = page.locator('.query-result-item')
  expect(await results.count()).toBe(found)
  const title = await results.nth(1).getByRole('button').innerText()
  await results.nth(1).getByText('Capitol Trust').first().click()
  await page.getByRole('dialog').getByRole('heading', { name: title }).waitFor()

  await button('Layer List').click()
  await page.getByText('Parcels by owner _Query result').waitFor()
  const resultCount = `return _viewerMap.graphicsLayerIds
    .map((id) => _viewerMap.getLayer(id))
    .find(({ name }) => name === 'Parcels by owner _Query result').graphics.length`
  expect(await runInPage(page, resultCount)).toBe(found)
  expect(errors).toEqual([])
})

test('keyboard users can run a query and open a result on the map', async () => {
  const { page } = await openNext(config)
  const { keyboard } = page
  await buttonIn(page)('Find Records').press('Enter')
  await buttonIn(page)('Parcels by owner').press('Enter')
  await page.getByRole('heading', { name: 'Parcels by owner' }).waitFor()
  await keyboard.press('Tab')
  await keyboard.type("d'angelo")
  await keyboard.press('Enter')
  await page.getByText(/^Results: \d/).waitFor()
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await page.locator('.query-result-item [aria-current]').waitFor()
  await page.getByRole('dialog').getByText("D'Angelo").first().waitFor()
})

test('on a phone, the pop-up begins with the title of the result', async () => {
  const { page } = await openApplication('?config=configs/city.json', phone)
  const button = buttonIn(page)
  await button('more').click()
  await page.getByText('Find Records').click()
  await button('Tall buildings and their inspections').tap()
  await button('Apply').tap()
  const first = page.locator('.query-result-item').first()
  const title = await first.getByRole('button').innerText()
  await first.getByRole('button').tap()
  await expect.poll(() => page.locator('.corvanePopupMobile .title').innerText()).toBe(title)
})

test('every kind of failure is reported in the widget, and the query can be tried again', async () => {
  const { page } = await openNext(config)
  const button = buttonIn(page)
  await button('Find Records').click()
  await button('Open requests').waitFor()
  // Remove what the previous test did to requests. Otherwise, those that hang would never finish.
  await page.unrouteAll()
  await page.clock.install()
  const steps = [
    { name: 'Open requests', url: /CitizenRequests\/FeatureServer\/0\?/ },
    { name: 'Apply', url: /CitizenRequests\/FeatureServer\/0\/query/ },
  ]
  for (const { name, url } of steps) {
    const retryButton = button('Try again')
    for (const failure of failures) {
      const stopFailure = await simulateFailure(page, url, failure)
      await (failure === failures[0] ? button(name) : retryButton).click()
      if (failure === 'silence') await advanceToTimeout(page, () => retryButton.isVisible())
      else await page.getByText('The query failed.').waitFor()
      await stopFailure()
    }
    // The last request was only delayed, and gets its response now.
    await retryButton.waitFor({ state: 'detached' })
  }
  await page.locator('.query-result-item').first().waitFor()
})

test('a query that was set up in the builder works there and from the saved file', async () => {
  const config = {
    ...town,
    theme: { name: 'FoldableTheme' },
    map: mapBelowHeader,
    widgetOnScreen: { widgets: [headerOf('FoldableTheme')] },
    widgetPool: { widgets: [{ uri: 'widgets/Query/Widget' }] },
  }
  const { page } = await openApplication('builder/#tools', { config })
  const application = page.frameLocator('#application')
  const button = buttonIn(application)
  await page.locator('#widgets li:has-text("Query") .settings').click()
  await button('Add query').click()
  await application.getByRole('treeitem', { name: 'Building Projects', exact: true }).click()
  await button('OK').last().click()
  // The layer chooser takes a moment to close.
  await expect.poll(() => button('OK').count()).toBe(1)
  await application.getByRole('textbox', { name: 'Name' }).fill('What is built')
  await application.getByRole('tab', { name: 'Results' }).click()
  await button('OK').click()

  const runQuery = async (target: Page | FrameLocator) => {
    await buttonIn(target)('Query').click()
    await buttonIn(target)('What is built').click()
    await buttonIn(target)('Apply').click()
    await target.getByText(/Results: \d/).waitFor()
  }
  await runQuery(application)
  const [download] = await Promise.all([page.waitForEvent('download'), page.click('#download')])
  const saved = readFileSync(await download.path(), 'utf8')
  const { page: savedPage } = await openApplication('', { config: saved })
  await runQuery(savedPage)
})
