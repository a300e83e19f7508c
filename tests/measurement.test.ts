import { expect, test } from 'vitest'
import { openApplication, phone, runInPage } from './openPage'
import town from './town'

const config = {
  ...town,
  widgetOnScreen: {
    panel: { uri: 'kesto/OnScreenWidgetPanel', position: { relativeTo: 'map' } },
    widgets: [
      { id: 'measure', uri: 'widgets/Measurement/Widget', position: { left: 7, top: 7, relativeTo: 'map' } },
    ],
  },
  widgetPool: {},
}
const graphicCount = 'return _viewerMap.graphics.graphics.length'

test("the panel shows what is measured, and pop-ups don't open until it is closed", async () => {
  const { page, errors } = await openApplication('', { config })
  const popup = page.locator('.corvanePopupBox')
  await page.locator('.kesto-widget-onscreen-icon').click()
  await page.getByRole('button', { name: 'Distance' }).click()
  await page.mouse.click(700, 300)
  await page.mouse.dblclick(900, 300)
  await page
    .getByRole('status')
    .filter({ hasText: /\d\.\d\d Kilometers/ })
    .waitFor()
  await page.getByRole('combobox', { name: 'Unit' }).selectOption('Feet')
  await page
    .getByRole('status')
    .filter({ hasText: /\d,\d{3}\.\d\d Feet/ })
    .waitFor()
  expect(await popup.isVisible()).toBe(false)
  expect(await runInPage(page, graphicCount)).toBe(3)

  await page.locator('.close-btn').click()
  await expect.poll(() => runInPage(page, graphicCount)).toBe(0)
  await page.mouse.click(700, 300)
  await popup.waitFor()
  expect(errors).toEqual([])
})

test('an area can be measured by touch', async () => {
  const { page, errors } = await openApplication('', { config, ...phone })
  await page.locator('.kesto-widget-onscreen-icon').tap()
  await page.getByRole('button', { name: 'Area' }).tap()
  for (const [x, y] of [[100, 100], [300, 100], [300, 300]]) await page.touchscreen.tap(x!, y!) // biome-ignore format: points
  await page
    .getByRole('status')
    .filter({ hasText: /\d\.\d\d Sq Kilometers/ })
    .waitFor()
  expect(errors).toEqual([])
})
