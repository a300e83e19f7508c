import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openApplication, phone, runInPage } from './openPage'
import town from './town'

const angular = { isGeographicCS: true, isGeographicUnit: true, defaultUnit: 'DEGREE', unitRate: 1 }
const linear = { isProjectedCS: true, isProjectUnit: true, defaultUnit: 'METER', unitRate: 1 }
const spatialReferences = [
  { wkid: 4326, label: 'WGS 84', outputUnit: 'DEGREE_MINUTE_SECONDS', options: angular },
  { wkid: 32614, label: 'UTM zone 14N', outputUnit: 'METER', options: linear },
]
const config = {
  ...town,
  widgetOnScreen: {
    widgets: [
      {
        uri: 'widgets/Coordinate/Widget',
        position: { left: 10, bottom: 40, relativeTo: 'map' },
        config: { spatialReferences },
      },
    ],
  },
}

const readout = (page: Page, hasText: string | RegExp) => page.locator('.coordinate-info', { hasText })

test('the widget shows the coordinates of the pointer, and those of a click in another coordinate system', async () => {
  const { page, errors, requestedUrls } = await openApplication('', { config })
  await readout(page, 'Move mouse to get coordinates').waitFor()
  const before = requestedUrls.length
  await page.mouse.move(500, 400)
  await page.mouse.move(510, 400)
  await readout(page, /40° \d\d′ \d\d\.\d{3}″ N\s+96° \d\d′ \d\d\.\d{3}″ W/).waitFor()
  expect(requestedUrls.slice(before).filter((url) => url.includes('GeometryServer'))).toEqual([])

  await page.getByRole('button', { name: 'Coordinate systems' }).press('Enter')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Click to enable' }).click()
  await page.mouse.click(510, 400)
  await readout(page, /69\d,\d{3}\.\d{3}\s+4,5\d\d,\d{3}\.\d{3} Meters/).waitFor()
  expect(errors).toEqual([])
})

test("on a phone, the widget shows the coordinates of the map's center, and follows it", async () => {
  const { page, errors } = await openApplication('', { config, ...phone })
  const center = readout(page, /40° .* W/)
  const before = await center.textContent()
  await runInPage(page, 'await _viewerMap.panBy(0.3, 0)')
  expect(await center.textContent()).not.toBe(before)
  expect(await page.getByRole('button', { name: 'Click to enable' }).count()).toBe(0)
  expect(errors).toEqual([])
})
