import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import expectReadable from './expectReadable'
import { openApplication, phone } from './openPage'
import simulateFailure from './simulateFailure'

const mapPath = 'kovrin_2017_03_18-22_16_19_735197/'

/** Takes degrees. On a page of 1280 by 800 pixels, the map's center is near 98° west and 39° north. */
const area = (west: number, south: number, size: number, properties: object) => ({
  type: 'Feature',
  properties,
  geometry: {
    type: 'Polygon',
    coordinates: [[[0, 0], [size, 0], [size, size], [0, size], [0, 0]].map(([x, y]) => [west + x!, south + y!])], // biome-ignore format: corners
  },
})
const areas = [
  area(-100, 37, 4, { prod_type: 'Wind <b>Advisory</b>', url: 'see https://example.org/1.', event: null }),
  area(-98.5, 38, 12, { prod_type: 'Flood Warning' }),
]

/** Opens the page with two areas. The lower one is at the map's center, the upper one there and to the east. */
async function openMap(options: Parameters<typeof openApplication>[1] = {}, features: object[] = areas) {
  const json = { type: 'FeatureCollection', features }
  const serve = (page: Page) => page.route('**/WFSServer?*', (route) => route.fulfill({ json }))
  const opened = await openApplication(mapPath, { ...options, serve })
  await opened.page.getByText('Loading warnings').waitFor({ state: 'detached' })
  return { ...opened, popup: opened.page.locator('#popup') }
}

test('opened from a folder, the page shows thousands of warnings', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'map-'))
  try {
    const page = readFileSync(join(inject('application'), mapPath, 'index.html'), 'utf8')
    const file = join(folder, 'index.html')
    writeFileSync(file, page.replace('data-server=""', `data-server="${inject('services')}"`))
    // The first page has an icon. Otherwise, the browser would request one from the server, and report that it's missing.
    const files = { blank: '<!doctype html><link rel="icon" href="data:,">' }
    const opened = await openApplication('blank', { files })
    const response = opened.page.waitForResponse(/WFSServer/)
    await opened.page.goto(`file://${file}`)
    const { features } = (await (await response).json()) as { features: { properties: object }[] }
    expect(features.length).toBeGreaterThan(4000)
    expect(Object.keys(features[0]!.properties)).toHaveLength(23)
    await opened.page.getByText('Loading warnings').waitFor({ state: 'detached' })
    await expect
      .poll(async () => {
        await opened.page.mouse.move(700 + Math.random(), 480)
        return opened.page.locator('#popup tr').count()
      })
      .toBe(23)
    expect(await opened.page.getByText('could not be loaded').count()).toBe(0)
    expect(opened.requestedUrls.some((url) => url.includes('REQUEST=GetMap'))).toBe(true)
    expect(opened.errors).toEqual([])
  } finally {
    rmSync(folder, { recursive: true })
  }
})

test.for([areas, areas.map(latitudeFirst)])(
  'the pop-up follows the pointer, and describes the lowest area',
  async (features) => {
    const { page, popup, errors } = await openMap({}, features)
    await page.mouse.move(640, 400)
    await popup.getByText('Wind <b>Advisory</b>').waitFor()
    const { x, y } = (await popup.boundingBox())!
    expect([x, y].map(Math.round)).toEqual([640, 400])
    await page.mouse.move(800, 350)
    await popup.getByText('Flood Warning').waitFor()
    await page.mouse.move(300, 350)
    await popup.waitFor({ state: 'hidden' })

    await page.mouse.click(640, 400)
    const link = popup.getByRole('link', { name: 'https://example.org/1', exact: true })
    await link.waitFor()
    await expect.poll(() => popup.getAttribute('class')).toBe('held')
    await link.hover()
    await expectReadable(page, 'pop-up', true)
    await popup.getByRole('button', { name: 'Close' }).click()
    await popup.waitFor({ state: 'hidden' })
    expect(errors).toEqual([])
  },
)

test('users can tap to read descriptions and measure distances, and each button responds only once', async () => {
  const { page, popup, errors } = await openMap(phone)
  await page.touchscreen.tap(195, 390)
  await popup.getByText('Wind <b>Advisory</b>').waitFor()
  const { x, y, width, height } = (await popup.boundingBox())!
  expect(x >= 0 && y >= 0 && x + width <= 390 && y + height <= 780).toBe(true)
  expect(y > 390 || y + height < 390, 'the tapped location stays visible').toBe(true)

  const measure = page.getByRole('button', { name: 'Measure a distance' })
  await measure.tap()
  expect(await measure.getAttribute('aria-pressed')).toBe('true')
  await page.getByText('Click to start drawing').waitFor()
  await page.touchscreen.tap(100, 300)
  await page.getByText('Click to continue drawing the line').waitFor()
  await page.waitForTimeout(400)
  await page.touchscreen.tap(195, 390)
  await page.waitForTimeout(400)
  await page.touchscreen.tap(195, 390)
  await page.locator('.tooltip-static', { hasText: / miles$/ }).waitFor()
  expect(await popup.isVisible()).toBe(false)
  await measure.tap()
  expect(await page.locator('.tooltip').allTextContents()).toEqual([expect.stringMatching(/^[\d.]+ miles$/)])
  expect(errors).toEqual([])
})

test('keyboard users can read descriptions, measure distances, and cancel a line', async () => {
  const { page, popup, errors } = await openMap({})
  const map = page.getByRole('application')
  await map.focus()
  await page.keyboard.press('Enter')
  await popup.getByText('Wind <b>Advisory</b>').waitFor()
  await page.keyboard.press('Escape')
  await popup.waitFor({ state: 'hidden' })

  await page.getByRole('button', { name: 'Measure a distance' }).press('Enter')
  await map.press('Enter')
  await map.press('ArrowRight')
  await page.waitForTimeout(500)
  await map.press('Enter')
  await map.press('Enter')
  const lengths = page.locator('.tooltip-static')
  await lengths.getByText(/^\d+(\.\d+)? miles$/).waitFor()
  await map.press('Enter')
  await page.locator('.tooltip-measure', { hasText: '0 ft' }).waitFor()
  await map.press('Escape')
  await page.locator('.tooltip-measure').waitFor({ state: 'hidden' })
  expect(await lengths.count()).toBe(1)
  expect(errors).toEqual([])
})

test("the map moves to the user's location, or says that it couldn't be found", async () => {
  const permitted = {
    permissions: ['geolocation'],
    geolocation: { longitude: -90, latitude: 38.5, accuracy: 90_000 },
  }
  const expectFlood = (page: Page, popup: Locator) =>
    expect
      .poll(async () => {
        await page.mouse.move(640 + Math.random(), 400)
        return popup.textContent()
      })
      .toContain('Flood Warning')
  const located = await openMap(permitted)
  const button = (page: Page) => page.getByRole('button', { name: 'Show where I am' })
  await button(located.page).click()
  await expectFlood(located.page, located.popup)

  const refused = await openMap({ permissions: [] })
  await button(refused.page).click()
  await refused.page.getByText('Your location could not be found.').waitFor()
  await button(refused.page).click()
  await refused.page.getByText('Your location could not be found.').waitFor({ state: 'detached' })

  // The user allows access to the location after all, and tries again.
  const { page, popup } = refused
  await page.context().setGeolocation(permitted.geolocation)
  await page.context().grantPermissions(permitted.permissions)
  await button(page).click()
  await expect.poll(() => page.locator('#notices').textContent()).toBe('')
  await button(page).click()
  await button(page).click()
  await expectFlood(page, popup)
})

test.for(['missing', 'html', 'error'] as const)(
  "%s: data that couldn't be loaded is reported, and can be requested again",
  async (failure) => {
    const stopFailures: (() => Promise<void>)[] = []
    const { page } = await openApplication(mapPath, {
      async serve(page) {
        for (const service of [/WFSServer/, /WMSServer/])
          stopFailures.push(await simulateFailure(page, service, failure))
      },
    })
    const notices = page.locator('#notices p')
    await notices.getByText('The warnings could not be loaded.').waitFor()
    await notices.getByText('Parts of the radar could not be loaded.').waitFor()
    for (const stopFailure of stopFailures) await stopFailure()
    for (const remaining of [1, 0]) {
      await notices.getByRole('button', { name: 'Try again' }).first().click()
      await expect.poll(() => notices.count()).toBe(remaining)
    }
  },
)

function latitudeFirst(feature: ReturnType<typeof area>): ReturnType<typeof area> {
  const coordinates = feature.geometry.coordinates.map((ring) =>
    ring.map((position) => position.toReversed()),
  )
  return { ...feature, geometry: { ...feature.geometry, coordinates } }
}
