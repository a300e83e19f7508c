import { readFileSync } from 'node:fs'
import type { FrameLocator, Page } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import { openApplication, phone } from './openPage'
import simulateFailure, { failures } from './simulateFailure'
import town from './town'

const config = JSON.parse(readFileSync(new URL('../app/config.json', import.meta.url), 'utf8'))
const { config: searchConfig } = config.widgetOnScreen.widgets.find(
  ({ id }: { id: string }) => id === 'search',
)

const boxOf = (page: Page | FrameLocator) => page.locator('.kesto-widget-search input')
const popupOf = (page: Page) => page.locator('.corvanePopup, .corvanePopupMobile')

test('a misspelled part of a name is enough to find a place and open its pop-up with the keyboard', async () => {
  const { page, requestedUrls, errors } = await openApplication('')
  const box = boxOf(page)
  await box.focus()
  // Type without a pause, however busy the machine is.
  await box.evaluate((input: HTMLInputElement) => {
    for (const letter of 'sprngfi') {
      input.value += letter
      input.dispatchEvent(new Event('input', { bubbles: true }))
    }
  })
  const second = page.getByRole('option').nth(1)
  const name = await second.innerText()
  expect(name).toMatch(/^Springfield, /)
  expect(requestedUrls.filter((url) => url.includes('/suggest?'))).toHaveLength(1)
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await popupOf(page).getByText(name).waitFor()
  expect(await box.inputValue()).toBe(name)
  expect(errors).toEqual([])
})

test('the search box also finds the records of a layer, even on a phone', async () => {
  const { page, errors } = await openApplication('', phone)
  await boxOf(page).tap()
  await boxOf(page).pressSequentially('orego')
  await page.getByRole('group', { name: 'States' }).getByText('Oregon').tap()
  await popupOf(page).getByText('States: Oregon').waitFor()
  expect(errors).toEqual([])
})

test('on a phone, a search box that opens from its button fits on the screen, and other results can be shown on the map', async () => {
  const widget = { id: 'search', uri: 'widgets/Search/Widget', label: 'Search', config: searchConfig }
  const widgets = config.widgetOnScreen.widgets.filter(({ id }: { id: string }) => id !== 'search')
  const { page } = await openApplication('', {
    ...phone,
    config: { ...config, widgetOnScreen: { widgets }, widgetPool: { widgets: [widget] } },
  })
  await page.getByRole('button', { name: 'Search' }).first().tap()
  await boxOf(page).tap()
  const { x, width } = (await page.locator('.kesto-widget-search').boundingBox())!
  expect([x >= 0, x + width <= 390]).toEqual([true, true])

  await boxOf(page).fill('paris')
  await page.keyboard.press('Enter')
  await page.locator('.corvanePopupMobile .arrow').tap()
  await page.getByRole('button', { name: 'Show other results' }).tap()
  await page.getByRole('button', { name: 'Paris, Texas, United States' }).tap()
  await page.locator('.corvanePopupMobile').getByText('Paris, Texas').waitFor()
  await page.locator('.corvaneMobilePopupInfoView').waitFor({ state: 'hidden' })
})

test('a link can say what to find', async () => {
  const { page, errors } = await openApplication('?find=Helsinki')
  await popupOf(page).getByText('Helsinki, Uusimaa, Finland').waitFor()
  expect(await boxOf(page).inputValue()).toBe('Helsinki')
  expect(errors).toEqual([])
})

const states = { type: 'query', url: '/server/rest/services/Settlement/Land/MapServer/0', name: 'States' }
const places = { type: 'locator', url: '/server/rest/services/World/GeocodeServer', name: 'Places' }
const withSources = (...sources: object[]) => ({
  ...town,
  widgetOnScreen: {
    widgets: [
      { id: 'search', uri: 'widgets/Search/Widget', position: { left: 60, top: 7 }, config: { sources } },
    ],
  },
})

test('if a layer fails in any way, the other sources can still be searched, and the layer comes back', async () => {
  const { page } = await openApplication('', {
    config: withSources(places, states),
    failingRequests: [/Land\/MapServer\/0\?/, failures[0]!],
  })
  const notice = page.getByText('No response from States.')
  const retryButton = page.getByRole('button', { name: 'Try again' })
  await notice.waitFor()
  for (const failure of failures) {
    const stopFailure = await simulateFailure(page, /Land\/MapServer\/0\?/, failure)
    await Promise.all([page.waitForRequest(/Land\/MapServer\/0\?/), retryButton.click()])
    await notice.waitFor()
    await stopFailure()
  }
  // The last response was only delayed. When it arrives, the notice closes by itself.
  await page.unrouteAll()
  await notice.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'All', exact: true }).waitFor()
})

test('a geocoder and a layer can be added to the sources, in the order of the settings page', async () => {
  const { page } = await openApplication('builder/#tools')
  const application = page.frameLocator('#application')
  await boxOf(application).waitFor()
  const settings = page.locator('#widgets li:has-text("Search") .settings')
  await settings.click()
  const dialog = application.getByRole('dialog', { name: 'Search', exact: true })
  const rows = dialog.locator('.simple-table-row')

  await dialog.getByRole('button', { name: 'Geocoder', exact: true }).click()
  const chooser = application.getByRole('dialog', { name: 'Set Geocoder URL' })
  const addresses = `${inject('services')}/server/rest/services/Planning/Addresses/GeocodeServer`
  await chooser.getByRole('textbox').fill(addresses)
  await chooser.getByRole('button', { name: 'Validate' }).click()
  await chooser.getByText('Addresses', { exact: true }).click()
  await chooser.getByRole('button', { name: 'OK' }).click()

  await dialog.getByRole('button', { name: 'Feature Layer' }).click()
  const layers = application.getByRole('dialog', { name: 'Set Layer Source' })
  await layers.getByText('Counties and States').click()
  await layers.getByText('People per km²').click()
  await layers.getByRole('button', { name: 'OK' }).click()
  await expect.poll(() => rows.allInnerTexts()).toEqual(['People per km²', 'Places', 'States', 'Addresses'])
  await rows.nth(0).locator('[data-action=down]').click()
  await dialog.getByRole('textbox', { name: 'Name', exact: true }).fill('Counties')
  await dialog.getByRole('button', { name: 'OK', exact: true }).click()
  await dialog.waitFor({ state: 'detached' })

  const download = page.waitForEvent('download')
  await page.click('#download')
  const { widgetOnScreen } = JSON.parse(readFileSync(await (await download).path(), 'utf8'))
  const { sources } = widgetOnScreen.widgets.find(
    ({ uri }: { uri: string }) => uri === 'widgets/Search/Widget',
  ).config
  expect(sources.map(({ name }: { name: string }) => name)).toEqual([
    'Places',
    'Counties',
    'States',
    'Addresses',
  ])
  expect(sources[1]).toMatchObject({ layerId: 'land_1', displayField: 'NAME', type: 'query' })
  // The URL has no server, so that it works on another computer, too.
  const url = new URL(addresses).pathname
  expect(sources[3]).toMatchObject({ url, singleLineFieldName: 'SingleLine', type: 'locator' })
  // This source wasn't edited.
  expect(sources[2]).toEqual(searchConfig.sources[1])

  await application.getByRole('button', { name: 'All', exact: true }).click()
  const sourceItems = application.getByRole('menuitemradio')
  await expect
    .poll(() => sourceItems.allInnerTexts())
    .toEqual(['All', 'Places', 'Counties', 'States', 'Addresses'])
})
