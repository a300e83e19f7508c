import freshPage from 'kesto/testPage'
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import nls from './nls/strings.json'
import Setting from './Setting'
import templateString from './Setting.html?raw'

it('focuses an invalid field and shows why, and saves valid values', async () => {
  const setting = new Setting({ nls, templateString, config: { locateButton: { scale: 50000 } } })
  setting.placeAt(freshPage())
  setting.startup()
  const timeout = page.getByLabelText(nls.timeout)
  expect(setting.getConfig()).toBe(false)
  await page.getByRole('button', { name: 'OK' }).click()
  await expect.element(timeout).toHaveFocus()
  await expect.element(page.getByRole('alert').filter({ hasText: nls.warning })).toBeVisible()

  await userEvent.fill(timeout, '2500.7')
  await userEvent.fill(page.getByLabelText(nls.zoomScale), '1000.5')
  expect(setting.getConfig()).toEqual({
    locateButton: {
      geolocationOptions: { timeout: 2500 },
      scale: 1000.5,
      highlightLocation: true,
      useTracking: true,
    },
  })
  setting.destroy()
})
