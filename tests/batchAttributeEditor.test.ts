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
import simulateFailure, { advanceToTimeout, failures } from './simulateFailure'

const config = JSON.parse(readFileSync(new URL('../app/configs/editing.json', import.meta.url), 'utf8'))
// Each page begins with the same part of the map.
config.keepAppState = false

const lampsUrl = `${inject('services')}/server/rest/services/PublicSpace/FeatureServer/2/query`
const countLamps = async (where: string) => {
  const query = new URLSearchParams({ where, returnCountOnly: 'true', f: 'json' })
  return ((await (await fetch(`${lampsUrl}?${query}`)).json()) as { count: number }).count
}
/** A power in watts that no lamp has yet, not even from an earlier run. */
async function findUnusedPower(): Promise<number> {
  let watts = 55
  while (await countLamps(`WATTS = ${watts}`)) watts++
  return watts
}

const lights = { led: 'LED', sodium: 'Sodium vapor', halide: 'Metal halide' }
const rounds = { north: 'North', south: 'South', centre: 'Center' }

/** The codes and names that some lamps don't have yet. There are at least two. */
async function findUnusedCodes(field: string, names: Record<string, string>) {
  const counts = await Promise.all(Object.keys(names).map((code) => countLamps(`${field} = '${code}'`)))
  const choices = Object.entries(names).filter((_, index) => counts[index]! < 744)
  return choices as [[string, string], [string, string]]
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

const dismiss = (page: Page, hasText: string) =>
  page.getByRole('alertdialog').filter({ hasText }).getByRole('button').click()

/** Selects the whole town by drawing a rectangle around it. */
async function select(page: Page, { right = 900, bottom = 700 } = {}) {
  await page.getByRole('button', { name: 'Extent' }).click()
  await page.mouse.move(60, 120)
  await page.mouse.down()
  await page.mouse.move(right, bottom, { steps: 4 })
  await page.mouse.up()
}

const configQuery = '?config=configs/editing.json'

/** Opens the widget with the whole town on the map. */
async function openWidget(page: Page): Promise<Page> {
  await stopDrawing(page)
  await button(page, 'Batch Attribute Editor').click()
  await page.getByText('Street Lamps').waitFor()
  await runInPage(page, 'await _viewerMap.setLevel(_viewerMap.getLevel() - 3)')
  return page
}

const openNext = reusePage()
const open = async () => {
  const { page } = await openNext(config)
  // Remove what the previous test did to requests. Otherwise, those that hang would never finish.
  await page.unrouteAll()
  return openWidget(page)
}

test('one value is saved for all lamps of the town, even if the connection drops in between', async () => {
  const watts = await findUnusedPower()
  const page = await open()
  await select(page)
  await page.getByText('744 selected.').waitFor()
  expect(await hasUnloadGuard(page)).toBe(false)
  await button(page, 'Save').click()
  await dismiss(page, 'Enter at least one value to save.')
  await page.getByLabel('Power (W)').fill('900')
  await button(page, 'Save').click()
  await dismiss(page, "Some values aren't valid.")
  await page.getByLabel('Power (W)').fill(String(watts))
  await page.keyboard.press('Tab')
  await page.getByText('Changes to save: Power (W)').waitFor()

  const sent: { attributes: object }[][] = []
  await page.route('**/applyEdits', (route) => {
    sent.push(JSON.parse(new URLSearchParams(route.request().postData()!).get('updates')!))
    return sent.length === 2 ? route.abort() : route.continue()
  })
  await button(page, 'Save').click()
  expect(await hasUnloadGuard(page)).toBe(true)
  await page.getByText('300 of 744 saved.').waitFor()
  expect(await hasUnloadGuard(page)).toBe(true)
  await page.getByText('444 not saved in “Street Lamps”.').waitFor()
  expect(await countLamps(`WATTS = ${watts}`)).toBe(300)
  await button(page, 'Try again').click()
  await page.getByText('744 of 744 saved.').waitFor()
  expect(await countLamps(`WATTS = ${watts}`)).toBe(744)
  expect(sent.map(({ length }) => length)).toEqual([300, 300, 300, 144])
  // Only the new value is sent, so changes that others have made in the meantime aren't overwritten.
  expect(sent[0]![0]).toEqual({ attributes: { OBJECTID: expect.any(Number), WATTS: watts } })
  expect(await runInPage(page, 'return _viewerMap.showInfoWindowOnClick')).toBe(true)
  expect(await hasUnloadGuard(page)).toBe(false)
})

test('only features that the service has accepted count as saved, and the others are reported', async () => {
  const page = await openWidget((await openApplication(configQuery, phone)).page)
  await select(page, { right: 380, bottom: 380 })
  const [[, refused], [light, name]] = await findUnusedCodes('LIGHT', lights)
  await page.getByLabel('Light').selectOption(refused)
  const refuse = async (route: Parameters<Parameters<Page['route']>[1]>[0]) => {
    const text = new URLSearchParams(route.request().postData()!).get('updates')!
    const updates = JSON.parse(text) as { attributes: { OBJECTID: number } }[]
    const updateResults = updates.map(({ attributes: { OBJECTID: objectId } }, index) =>
      index
        ? { objectId, success: true }
        : { objectId, success: false, error: { description: 'It is taken.' } },
    )
    await route.fulfill({ json: { updateResults } })
  }
  await page.route('**/applyEdits', refuse)
  await button(page, 'Save').click()
  await page.getByText('3 not saved in “Street Lamps”. It is taken.').waitFor()
  await page.getByText('741 of 744 saved.').waitFor()
  await page.unroute('**/applyEdits')
  // A new value replaces the one that is waiting to be saved.
  await button(page, 'Discard').waitFor()
  await select(page, { right: 380, bottom: 380 })
  await page.getByLabel('Light').selectOption(name)
  await button(page, 'Save').click()
  await page.getByText('744 of 744 saved.').waitFor()
  expect(await button(page, 'Discard').count()).toBe(0)
  expect(await countLamps(`LIGHT = '${light}'`)).toBe(744)
})

test('a field that was filled out and cleared again deletes no values without asking the user', async () => {
  const page = await open()
  await select(page)
  const [power, date] = ['Power (W)', 'Checked on'].map((name) => page.getByRole('textbox', { name }))
  const dates = await countLamps('CHECKED IS NOT NULL')
  const watts = await findUnusedPower()
  await power!.fill('400')
  await date!.fill('2026-05-05')
  await date!.fill('')
  // The button stays below the pointer when a message appears beside it.
  await button(page, 'Save').click({ delay: 200 })
  const question = page.getByRole('alertdialog')
  await question.getByText('Changes to save: Power (W), Checked on (cleared)').waitFor()
  await question.getByRole('button', { name: 'Cancel' }).click()
  await question.waitFor({ state: 'detached' })
  const entry = page.locator('.to-be-saved span', { hasText: 'Checked on (cleared)' })
  await entry.getByRole('button', { name: 'Discard' }).click()
  await entry.waitFor({ state: 'detached' })
  await power!.fill(String(watts))
  await button(page, 'Save').click({ delay: 200 })
  await page.getByText('744 of 744 saved.').waitFor()
  expect([await countLamps(`WATTS = ${watts}`), await countLamps('CHECKED IS NOT NULL')]).toEqual([
    744,
    dates,
  ])
})

test('a filter narrows the selection, keeps what was entered, and ends when the widget closes', async () => {
  const page = await open()
  const expression = () => runInPage(page, "return _viewerMap.getLayer('lamps').getDefinitionExpression()")
  await runInPage(
    page,
    "_viewerMap.getLayer('lamps').setDefinitionExpression('OBJECTID < 9 OR OBJECTID > 700')",
  )
  await select(page)
  await page.getByText('52 selected.').waitFor()
  await page.getByLabel('Maintenance round').selectOption('Center')
  await page.getByRole('row', { name: 'Street Lamps' }).getByRole('button').click()
  const dialog = page.getByRole('dialog', { name: 'Filter the features that can be selected' })
  await dialog.getByText('Add expression').click()
  await dialog.getByRole('textbox').last().fill('L-1004')
  await dialog.getByRole('button', { name: 'OK' }).click()
  await page.getByText(/^1 selected/).waitFor()
  expect(await expression()).toBe("(OBJECTID < 9 OR OBJECTID > 700) AND (LAMP_NO = 'L-1004')")
  await page.getByText('Changes to save: Maintenance round').waitFor()
  await button(page, 'Batch Attribute Editor').click()
  await expect.poll(expression).toBe('OBJECTID < 9 OR OBJECTID > 700')
  expect(await runInPage(page, "return _viewerMap.getLayer('lamps').getSelectedFeatures().length")).toBe(0)
})

test('if the widget is closed during a save that fails, the user is told and can try again', async () => {
  const page = await open()
  await select(page)
  const [[round, name]] = await findUnusedCodes('ROUND', rounds)
  await page.getByLabel('Maintenance round').selectOption(name)
  let resolveClosed = () => {}
  const closed = new Promise<void>((resolve) => (resolveClosed = resolve))
  await page.route('**/applyEdits', (route) => closed.then(() => route.abort()))
  await button(page, 'Save').click()
  await button(page, 'Batch Attribute Editor').click()
  await page.getByRole('region', { name: 'Batch Attribute Editor' }).waitFor({ state: 'hidden' })
  resolveClosed()
  await page.getByText("“Street Lamps” didn't confirm that your work was saved.").waitFor()
  expect(await runInPage(page, 'return _viewerMap.showInfoWindowOnClick')).toBe(true)
  await page.unroute('**/applyEdits')
  await button(page, 'Try again').click()
  await expect.poll(() => countLamps(`ROUND = '${round}'`)).toBe(744)
})

test('if a phone drops the page during a save, the next page saves the rest', async () => {
  const { page } = await openApplication(configQuery)
  await openWidget(page)
  await select(page)
  const watts = await findUnusedPower()
  await page.getByRole('textbox', { name: 'Power (W)' }).fill(String(watts))
  let sent = 0
  await page.route('**/applyEdits', (route) => (sent++ ? undefined : route.continue()))
  await button(page, 'Save').click()
  await expect.poll(() => sent).toBe(2)
  expect(await countLamps(`WATTS = ${watts}`)).toBe(300)
  await dropAndReopen(page)
  await expect.poll(() => countLamps(`WATTS = ${watts}`)).toBe(744)
})

test('the widget reports every kind of failure, and succeeds in the end', async () => {
  const page = await open()
  await page.clock.install()
  const retryButton = button(page, 'Try again')
  const simulateFailures = async (url: RegExp, start: () => Promise<void>, kinds = failures) => {
    for (const failure of kinds) {
      const stopFailure = await simulateFailure(page, url, failure)
      await (failure === failures[0] ? start() : retryButton.click())
      if (failure === 'silence') await advanceToTimeout(page, () => retryButton.isVisible())
      else await retryButton.waitFor()
      await stopFailure()
    }
  }
  // The last query succeeds once the connection is back.
  await simulateFailures(/FeatureServer\/2\/query/, () => select(page))
  await page.getByText('744 selected.').waitFor()
  const [[round, name]] = await findUnusedCodes('ROUND', rounds)
  await page.getByLabel('Maintenance round').selectOption(name)
  // After half a response, the page finds out that the values were saved.
  const kinds = failures.filter((failure) => failure !== 'half')
  await simulateFailures(/applyEdits/, () => button(page, 'Save').click(), kinds)
  await retryButton.click()
  await page.getByText('744 of 744 saved.').waitFor()
  expect(await countLamps(`ROUND = '${round}'`)).toBe(744)
})
