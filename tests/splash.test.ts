import { expect, test } from 'vitest'
import { openApplication } from './openPage'
import town from './town'

const onMap = (id: string, name: string, position = {}) => ({
  id,
  uri: `widgets/${name}/Widget`,
  position: { ...position, relativeTo: 'map' },
})
const config = {
  ...town,
  map: { ...town.map, itemId: 'planning' },
  widgetOnScreen: {
    panel: { uri: 'kesto/OnScreenWidgetPanel', position: { relativeTo: 'map' } },
    widgets: [onMap('splash', 'Splash'), onMap('time', 'TimeSlider', { left: 7, bottom: 55 })],
  },
  widgetPool: {},
}

test('the splash screen appears only on the first visit, and the time slider below it works once it is closed', async () => {
  const { page, errors } = await openApplication('', { config })
  const splash = page.getByRole('dialog')
  await splash.waitFor()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Space')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await splash.waitFor({ state: 'hidden' })

  const exportRequested = page.waitForRequest(/Traffic\/MapServer\/export.*time=\d+%2C\d+/)
  await page.locator('.time-button[aria-disabled="false"]').click()
  await exportRequested
  const extent = page.locator('.time-extent')
  await page.getByRole('slider', { name: 'To' }).press('ArrowRight')
  await expect.poll(() => extent.innerText()).toBe('January 1, 2025 to March 1, 2025')
  await page.getByRole('button', { name: 'Play' }).click()
  await expect.poll(() => extent.innerText()).not.toBe('January 1, 2025 to March 1, 2025')

  await page.reload()
  await page.locator('.kesto-widget-splash').waitFor({ state: 'attached' })
  await page.locator('.time-button[aria-disabled="false"]').waitFor()
  expect(await splash.count()).toBe(0)
  expect(errors).toEqual([])
})
